# vyr_library(NAME PREFIX SOURCES ... USES ...) makes from frame/NAME.slots and the public headers:
#   NAME.library   what the system opens by name
#   NAME           the link library of applications, which calls it through its jump table
#   NAME_objects   its code, for tests that look inside
# and installs all that an application needs, so that `pkg-config --cflags --libs NAME` is enough.
#
# Public headers are include/NAME.h and all that lie in include/NAME/. Every library but vyr3 itself may call vyr3 with
# its public headers: see link/satellite.h. USES are the packages that the code is linked with.
#
# PROJECT_VERSION is the library's: of 3.4.22 its library.cpp and core/init.cpp get the system's way to say it (LIBRARY_ID,
# LIBRARY_REVISION) and the applications' (LIBRARY_NUMBER).
include(GNUInstallDirs)
set(system_folder ${CMAKE_INSTALL_LIBDIR}/vyr3)  # the system layer, with LIBS: beside it

function(vyr_library name prefix)
  cmake_parse_arguments(L "" "" "SOURCES;USES" ${ARGN})
  set(root ${CMAKE_SOURCE_DIR})
  set(made ${CMAKE_BINARY_DIR}/made)
  file(MAKE_DIRECTORY ${made})
  file(GLOB headers CONFIGURE_DEPENDS ${root}/include/${name}/*.h ${root}/include/${name}.h)
  set(declaring ${headers})
  list(FILTER declaring EXCLUDE REGEX "(VYR_main|/vyr3/vyr3)\\.h$")
  file(GLOB wrappers CONFIGURE_DEPENDS ${root}/link/${name}_wrappers.cpp)
  add_custom_command(OUTPUT ${made}/${prefix}_vectors.cpp ${made}/${prefix}_link.cpp
    COMMAND ${root}/tools/make-slots ${prefix} ${root}/frame/${name}.slots "${wrappers}" ${made} ${declaring}
    DEPENDS ${root}/tools/make-slots ${root}/frame/${name}.slots ${wrappers} ${declaring}
    VERBATIM)

  file(GLOB frame CONFIGURE_DEPENDS ${root}/frame/*.cpp)
  add_library(${name}_objects OBJECT ${frame} ${L_SOURCES} ${wrappers} ${made}/${prefix}_vectors.cpp)
  target_compile_options(${name}_objects PRIVATE $<$<COMPILE_LANGUAGE:CXX>:${INSIDE}>)
  string(REPLACE . ";" version ${PROJECT_VERSION})
  list(GET version 0 major)
  list(GET version 1 minor)
  list(GET version 2 patch)
  math(EXPR revision "${minor} * 100 + ${patch}")
  math(EXPR number "(${major} * 1000 + ${minor}) * 1000 + ${patch}")
  set(telling ${L_SOURCES})  # only these, so that a new version doesn't compile all anew
  list(FILTER telling INCLUDE REGEX "/(library|core/init)\\.cpp$")
  set_source_files_properties(${telling} PROPERTIES COMPILE_DEFINITIONS
    "LIBRARY_ID=\"${name}.library ${major}.${revision} (1.12.2026)\";LIBRARY_REVISION=${revision};LIBRARY_NUMBER=${number}")
  target_link_libraries(${name}_objects PUBLIC ${L_USES})

  add_library(${name}_library MODULE)
  target_link_libraries(${name}_library PRIVATE ${name}_objects morphos)
  target_link_options(${name}_library PRIVATE -Wl,--version-script=${root}/cmake/library.map)
  set_target_properties(${name}_library PROPERTIES PREFIX "" OUTPUT_NAME ${name} SUFFIX .library
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/LIBS INSTALL_RPATH "$ORIGIN/..")

  add_library(${name} STATIC ${root}/link/base.cpp ${wrappers} ${made}/${prefix}_link.cpp)
  target_compile_options(${name} PRIVATE $<$<COMPILE_LANGUAGE:CXX>:${INSIDE}>)
  target_compile_definitions(${name} PRIVATE LIBRARY_NAME="${name}.library" LIBRARY_BASE=${prefix}_Base
    LIBRARY_REVISION=${revision} LIBRARY_ORDER=$<IF:$<STREQUAL:${name},vyr3>,101,102>)
  target_link_libraries(${name} PUBLIC morphos)
  add_dependencies(${name} ${name}_library)

  if(NOT name STREQUAL vyr3)
    target_sources(${name}_objects PRIVATE ${root}/link/satellite.cpp)
    target_link_libraries(${name}_library PRIVATE vyr3)
    target_link_libraries(${name} PUBLIC vyr3)
    set(requires vyr3)
  endif()

  install(TARGETS ${name}_library DESTINATION ${system_folder}/LIBS)
  install(TARGETS ${name} DESTINATION ${CMAKE_INSTALL_LIBDIR})
  foreach(header ${headers})
    file(RELATIVE_PATH place ${root}/include ${header})
    get_filename_component(place ${place} DIRECTORY)
    install(FILES ${header} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/${place})
  endforeach()
  # From there, so that the whole may be moved. That way leads through pkgconfig/ and ends when the development files go:
  # then programs look where the libraries were installed. With a relative PKG_CONFIG_PATH it would be one from wherever a
  # program is started, and somebody else's libraries might lie there. The "/.." before it leads from the root to the root,
  # but makes nonsense of a relative path.
  file(RELATIVE_PATH includes /${CMAKE_INSTALL_LIBDIR}/pkgconfig /${CMAKE_INSTALL_INCLUDEDIR})
  set(installed "@installed@")  # known at install
  configure_file(${root}/cmake/library.pc.in ${made}/${name}.pc.in @ONLY)
  install(CODE "get_filename_component(installed \"\${CMAKE_INSTALL_PREFIX}/${system_folder}\" ABSOLUTE)
    configure_file(\"${made}/${name}.pc.in\" \"${made}/${name}.pc\" @ONLY)")
  install(FILES ${made}/${name}.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
endfunction()
