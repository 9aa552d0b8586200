// XMP: what a picture's makers say about it, as a small document that many formats carry. Any thread.
#pragma once
#include <vyr3/properties.h>

#include <cstddef>

// Makes a document, to be freed with VYR_FreeMemory, of the texts among the metadata ("VYR_image.metadata.title" and so
// on). It is null when there are none. False without memory.
bool IMG_WriteXMPPacket(VYR_PropertiesID metadata, char **document, size_t *size);

// Puts the texts of a document, of whatever writer, into the metadata.
void IMG_ReadXMPPacket(const char *document, size_t size, VYR_PropertiesID metadata);
