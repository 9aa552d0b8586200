// The streams that fonts are read from. A font and its copies share one, also when they belong to several threads.
#pragma once
#include <proto/freetype.h>
#include <vyr3/iostream.h>

struct FontSource;

// A source with one user, or null with an error. With close the stream belongs to it, and is closed if this fails.
FontSource *CreateSource(VYR_IOStream *stream, int64_t offset, bool close);
FontSource *ShareSource(FontSource *source);  // one user more
void ReleaseSource(FontSource *source);       // the last user closes the stream; null is ignored

// The stream as FreeType wants it.
void DescribeSource(FontSource *source, FT_StreamRec *stream);
