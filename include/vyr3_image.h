/* vyr3_image: loads and saves picture files. Opened like vyr3 itself; link with vyr3_image. */
#ifndef VYR3_IMAGE_H
#define VYR3_IMAGE_H
#include <stdbool.h>
#include <vyr3/gpu.h>
#include <vyr3/iostream.h>
#include <vyr3/render.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

/* 3004010 is 3.4.10. */
int IMG_Version(void);

/* A picture as a new surface (destroy it with VYR_DestroySurface), or NULL with an error. The content decides on the
   format; type ("TGA") only matters for formats that can't be told by it. With closeio the stream is closed in any
   case. Pictures of few colours can have 1, 2 or 4 bits a pixel: see the top of surface.h. */
VYR_Surface *IMG_Load(const char *file);
VYR_Surface *IMG_LoadFromStream(VYR_IOStream *source, bool closeio);
VYR_Surface *IMG_LoadTypedFromStream(VYR_IOStream *source, bool closeio, const char *type);

/* The first picture that the clipboard offers, or NULL with an error. */
VYR_Surface *IMG_GetClipboardImage(void);

/* The same as a new texture. */
VYR_Texture *IMG_LoadTexture(VYR_Renderer *renderer, const char *file);
VYR_Texture *IMG_LoadTextureFromStream(VYR_Renderer *renderer, VYR_IOStream *source, bool closeio);
VYR_Texture *IMG_LoadTypedTextureFromStream(VYR_Renderer *renderer, VYR_IOStream *source, bool closeio,
                                            const char *type);

/* Textures of graphics hardware, in four bytes a pixel. Their pixels go there with the copy pass. width and height may
   be NULL. Without a device or a copy pass the stream stays untouched. */
VYR_GPUTexture *IMG_LoadGPUTexture(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass, const char *file, int *width,
                                   int *height);
VYR_GPUTexture *IMG_LoadGPUTextureFromStream(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass, VYR_IOStream *source,
                                             bool closeio, int *width, int *height);
VYR_GPUTexture *IMG_LoadTypedGPUTextureFromStream(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass,
                                                  VYR_IOStream *source, bool closeio, const char *type, int *width,
                                                  int *height);

/* Whether a stream holds a format from here on. It stays where it is. */
bool IMG_IsAVIF(VYR_IOStream *source);
bool IMG_IsBMP(VYR_IOStream *source);
bool IMG_IsJXL(VYR_IOStream *source);
bool IMG_IsPNG(VYR_IOStream *source);
bool IMG_IsSVG(VYR_IOStream *source);

/* One format alone. The stream stays open, wherever reading ended. This library is built without AVIF and JXL. */
VYR_Surface *IMG_LoadAVIFFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadBMPFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadJXLFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadPNGFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadSVGFromStream(VYR_IOStream *source);

/* An SVG drawing scaled to fit into width and height pixels, its proportions kept. Of 0, only the other counts. */
VYR_Surface *IMG_LoadSizedSVGFromStream(VYR_IOStream *source, int width, int height);

/* Saves a picture in the format that the file's ending, or type, names. False with an error. */
bool IMG_Save(VYR_Surface *surface, const char *file);
bool IMG_SaveTypedToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, const char *type);

/* One format alone; quality from 0 to 100. */
bool IMG_SaveAVIF(VYR_Surface *surface, const char *file, int quality);
bool IMG_SaveAVIFToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, int quality);
bool IMG_SaveBMP(VYR_Surface *surface, const char *file);
bool IMG_SaveBMPToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);
bool IMG_SavePNG(VYR_Surface *surface, const char *file);
bool IMG_SavePNGToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);

#ifdef __cplusplus
}
#endif
#endif
