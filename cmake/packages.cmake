# vyr_package(NAME MODULE... COST) puts a package of the machine into the list `uses`, if all its modules are known to
# pkg-config, and defines HAVE_NAME for the code that is linked with it. If not, the build says what that costs, such as
# "no FLAC files"; with REQUIRE_ALL that is an error. Without a cost ("") nobody misses the package, and REQUIRED as the
# cost says that nothing works without it.
#
#   vyr_package(FLAC flac "no FLAC files")
#
# vyr_opened(FILE COST) names a library that is only opened at run time.
find_package(PkgConfig REQUIRED)
option(REQUIRE_ALL "Fail when a package is missing that the libraries can use" OFF)

if(CMAKE_SYSTEM_PROCESSOR STREQUAL ppc)  # it has packages of its own, all static but OpenGL
  execute_process(COMMAND ${CMAKE_SOURCE_DIR}/tools/powerpc-packages OUTPUT_VARIABLE folder
                  OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
  set(ENV{PKG_CONFIG_LIBDIR} ${folder}/lib/pkgconfig)
  file(COPY ${folder}/lib/libOSMesa.so.8 DESTINATION ${CMAKE_BINARY_DIR}/emulated)
endif()

function(vyr_package name)
  list(POP_BACK ARGN cost)
  if(NOT TARGET package_${name})
    unset(${name}_PACKAGE_FOUND CACHE)  # packages come and go
    pkg_check_modules(${name}_PACKAGE QUIET ${ARGN})
    if(NOT ${name}_PACKAGE_FOUND)
      if(cost STREQUAL REQUIRED)
        message(FATAL_ERROR "${ARGN} is missing: tools/install-packages brings it.")
      endif()
      vyr_lacks("${ARGN}" "${cost}")
      return()
    endif()
    add_library(package_${name} INTERFACE)
    target_compile_definitions(package_${name} INTERFACE HAVE_${name})
    target_include_directories(package_${name} SYSTEM INTERFACE ${${name}_PACKAGE_INCLUDE_DIRS})
    if(CMAKE_CROSSCOMPILING)
      target_link_libraries(package_${name} INTERFACE ${${name}_PACKAGE_STATIC_LDFLAGS})
    else()
      target_link_libraries(package_${name} INTERFACE ${${name}_PACKAGE_LINK_LIBRARIES})
    endif()
  endif()
  set(uses ${uses} package_${name} PARENT_SCOPE)
endfunction()

function(vyr_opened file cost)
  find_library(opened_${file} ${file})
  if(NOT opened_${file} AND NOT CMAKE_CROSSCOMPILING)
    vyr_lacks(${file} "${cost}")
  endif()
endfunction()

function(vyr_lacks what cost)
  if(cost)
    list(JOIN what " " what)
    set_property(GLOBAL APPEND PROPERTY vyr_lacks "${cost} (${what})")
  endif()
endfunction()

# Says in one line what the build lacks.
function(vyr_say_what_lacks)
  get_property(lacks GLOBAL PROPERTY vyr_lacks)
  if(lacks)
    list(REMOVE_DUPLICATES lacks)
    list(JOIN lacks ", " lacks)
    if(REQUIRE_ALL)
      message(FATAL_ERROR "Packages are missing: ${lacks}")
    endif()
    message(NOTICE "Packages are missing: ${lacks}. tools/install-packages brings them.")
    if(EXISTS /var/lib/dpkg/status)  # look again when packages have been installed
      set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS /var/lib/dpkg/status)
    endif()
  endif()
endfunction()
