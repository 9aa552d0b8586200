vyr_package(WEBP libwebp libwebpdemux libwebpmux "no WebP files")
if(NOT TARGET package_WEBP)
  list(FILTER sources EXCLUDE REGEX "/webp[^/]*$")  # missing_formats.cpp answers for them
endif()
