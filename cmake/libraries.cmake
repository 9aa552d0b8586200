# vyr_library(NAME PREFIX SOURCES ... USES ...) makes from frame/NAME.slots and the public headers:
#   NAME.library   what the system opens by name
#   NAME           the link library of applications, which calls it through its jump table
#   NAME_objects   its code, for tests that look inside
# Public headers are include/NAME.h and all that lie in include/NAME/.
function(vyr_library name prefix)
  cmake_parse_arguments(L "" "" "SOURCES;USES" ${ARGN})
  set(made ${CMAKE_BINARY_DIR}/made)
  file(MAKE_DIRECTORY ${made})
  file(GLOB headers CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/include/${name}/*.h ${CMAKE_SOURCE_DIR}/include/${name}.h)
  list(FILTER headers EXCLUDE REGEX "(VYR_main|/vyr3/vyr3)\\.h$")
  set(wrappers ${CMAKE_SOURCE_DIR}/link/${name}_wrappers.cpp)
  add_custom_command(OUTPUT ${made}/${prefix}_vectors.cpp ${made}/${prefix}_link.cpp
    COMMAND ${CMAKE_SOURCE_DIR}/tools/make-slots ${prefix} ${CMAKE_SOURCE_DIR}/frame/${name}.slots ${wrappers} ${made} ${headers}
    DEPENDS ${CMAKE_SOURCE_DIR}/tools/make-slots ${CMAKE_SOURCE_DIR}/frame/${name}.slots ${wrappers} ${headers})

  file(GLOB frame CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/frame/*.cpp)
  add_library(${name}_objects OBJECT ${frame} ${L_SOURCES} ${wrappers} ${made}/${prefix}_vectors.cpp)
  target_compile_options(${name}_objects PRIVATE $<$<COMPILE_LANGUAGE:CXX>:${INSIDE}>)

  add_library(${name}_library MODULE)
  target_link_libraries(${name}_library PRIVATE ${name}_objects ${L_USES} morphos)
  set_target_properties(${name}_library PROPERTIES PREFIX "" OUTPUT_NAME ${name} SUFFIX .library
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/LIBS)

  add_library(${name} STATIC link/${name}_base.cpp ${wrappers} ${made}/${prefix}_link.cpp)
  target_compile_options(${name} PRIVATE $<$<COMPILE_LANGUAGE:CXX>:${INSIDE}>)
  target_link_libraries(${name} PUBLIC morphos)
  add_dependencies(${name} ${name}_library)
endfunction()
