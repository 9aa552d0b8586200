// Addresses go to the system, which knows the user's programs. Any thread.
#include <vyr3/url.h>

#include <proto/openurl.h>

#include "base/errors.h"
#include "system/resources_p.h"

bool VYR_OpenURL(const char *url) {
  if (!url) return InvalidParameter("url");
  if (!resources->base->openurl) return NotSupported();
  constexpr TagItem none = {TAG_DONE, 0};
  return URL_OpenA(url, &none) || VYR_SetError("URL open failed");
}
