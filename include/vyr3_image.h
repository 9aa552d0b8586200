/* vyr3_image: loads and saves picture files, still and moving. Opened like vyr3 itself; link with vyr3_image. */
#ifndef VYR3_IMAGE_H
#define VYR3_IMAGE_H
#include <stdbool.h>
#include <vyr3/cursor.h>
#include <vyr3/gpu.h>
#include <vyr3/iostream.h>
#include <vyr3/properties.h>
#include <vyr3/render.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

/* 3004010 is 3.4.10. */
int IMG_Version(void);

/* A picture as a new surface (destroy it with VYR_DestroySurface), or NULL with an error. The content decides on the
   format; type ("TGA") only matters for formats that can't be told by it. With closeio the stream is closed in any
   case. Streams need to seek: read a pipe with VYR_LoadFile, and give the block to VYR_IOFromConstMem. Pictures of few
   colours can have 1, 2 or 4 bits a pixel: see the top of surface.h.
   The numbers in errors of files stand in vyr3/iostream.h. */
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
bool IMG_IsANI(VYR_IOStream *source);
bool IMG_IsAVIF(VYR_IOStream *source);
bool IMG_IsBMP(VYR_IOStream *source);
bool IMG_IsCUR(VYR_IOStream *source);
bool IMG_IsGIF(VYR_IOStream *source);
bool IMG_IsICO(VYR_IOStream *source);
bool IMG_IsJPG(VYR_IOStream *source);
bool IMG_IsJXL(VYR_IOStream *source);
bool IMG_IsLBM(VYR_IOStream *source);
bool IMG_IsPCX(VYR_IOStream *source);
bool IMG_IsPNG(VYR_IOStream *source);
bool IMG_IsPNM(VYR_IOStream *source);
bool IMG_IsQOI(VYR_IOStream *source);
bool IMG_IsSVG(VYR_IOStream *source);
bool IMG_IsTIF(VYR_IOStream *source);
bool IMG_IsWEBP(VYR_IOStream *source);
bool IMG_IsXCF(VYR_IOStream *source);
bool IMG_IsXPM(VYR_IOStream *source);
bool IMG_IsXV(VYR_IOStream *source);

/* One format alone. The stream stays open, wherever reading ended. This library is built without AVIF and JXL.
   Icons and mouse pointers carry their other sizes as alternate images (VYR_GetSurfaceImages), pointers also
   "VYR.surface.hotspot.x" and ".y" among their properties. IFF pictures (LBM) get a width that 16 divides, with up to
   15 empty columns at the right. */
VYR_Surface *IMG_LoadAVIFFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadBMPFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadCURFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadGIFFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadICOFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadJPGFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadJXLFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadLBMFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadPCXFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadPNGFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadPNMFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadQOIFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadSVGFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadTGAFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadTIFFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadWEBPFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadXCFFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadXPMFromStream(VYR_IOStream *source);
VYR_Surface *IMG_LoadXVFromStream(VYR_IOStream *source);

/* An SVG drawing scaled to fit into width and height pixels, its proportions kept. Of 0, only the other counts. What
   would keep a program busy for long is refused. */
VYR_Surface *IMG_LoadSizedSVGFromStream(VYR_IOStream *source, int width, int height);

/* An XPM picture that is compiled into the application. Up to 256 colours give an indexed surface, unless ARGB8888 is
   asked for. */
VYR_Surface *IMG_ReadXPMFromArray(char **xpm);
VYR_Surface *IMG_ReadXPMFromArrayToARGB(char **xpm);

/* Saves a picture in the format that the file's ending, or type, names. False with an error. With closeio the stream is
   closed in any case; only IMG_SaveAVIFToStream leaves it open. */
bool IMG_Save(VYR_Surface *surface, const char *file);
bool IMG_SaveTypedToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, const char *type);

/* One format alone; quality from 0 to 100. Icons and mouse pointers also take the surface's alternate images. */
bool IMG_SaveAVIF(VYR_Surface *surface, const char *file, int quality);
bool IMG_SaveAVIFToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, int quality);
bool IMG_SaveBMP(VYR_Surface *surface, const char *file);
bool IMG_SaveBMPToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);
bool IMG_SaveCUR(VYR_Surface *surface, const char *file);
bool IMG_SaveCURToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);
bool IMG_SaveGIF(VYR_Surface *surface, const char *file);
bool IMG_SaveGIFToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);
bool IMG_SaveICO(VYR_Surface *surface, const char *file);
bool IMG_SaveICOToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);
bool IMG_SaveJPG(VYR_Surface *surface, const char *file, int quality);
bool IMG_SaveJPGToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, int quality);
bool IMG_SavePNG(VYR_Surface *surface, const char *file);
bool IMG_SavePNGToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);
bool IMG_SaveTGA(VYR_Surface *surface, const char *file);
bool IMG_SaveTGAToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio);
/* 100 keeps every pixel as it is. */
bool IMG_SaveWEBP(VYR_Surface *surface, const char *file, float quality);
bool IMG_SaveWEBPToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, float quality);

/* An animation. Every frame is a whole picture. */
typedef struct IMG_Animation {
  int width, height; /* of the first frame */
  int count;
  VYR_Surface **frames;
  int *delays; /* how long each frame is shown, in milliseconds; 0: the file doesn't say */
} IMG_Animation;

/* Animations come from GIF, PNG, WebP and ANI files, as new objects, or NULL with an error. Any other picture becomes
   an animation of one frame. The first frame's surface has what the file tells about itself (IMG_PROP_METADATA_...) as
   properties. With closeio the stream is closed in any case. Long films don't fit into memory: what would take more
   than 2 GB is refused. A decoder (below) gives their frames one at a time. */
IMG_Animation *IMG_LoadAnimation(const char *file);
IMG_Animation *IMG_LoadAnimationFromStream(VYR_IOStream *source, bool closeio);
IMG_Animation *IMG_LoadTypedAnimationFromStream(VYR_IOStream *source, bool closeio, const char *type);
void IMG_FreeAnimation(IMG_Animation *animation); /* with its frames; NULL is ignored */

/* One format alone. The stream stays open. */
IMG_Animation *IMG_LoadANIAnimationFromStream(VYR_IOStream *source);
IMG_Animation *IMG_LoadAPNGAnimationFromStream(VYR_IOStream *source);
IMG_Animation *IMG_LoadAVIFAnimationFromStream(VYR_IOStream *source);
IMG_Animation *IMG_LoadGIFAnimationFromStream(VYR_IOStream *source);
IMG_Animation *IMG_LoadWEBPAnimationFromStream(VYR_IOStream *source);

/* A mouse pointer that moves; NULL with an error. It keeps what it needs of the animation. */
VYR_Cursor *IMG_CreateAnimatedCursor(IMG_Animation *animation, int hot_x, int hot_y);

/* Saves an animation in the format that the file's ending, or type, names: ANI, GIF, PNG or WEBP. False with an
   error. */
bool IMG_SaveAnimation(IMG_Animation *animation, const char *file);
bool IMG_SaveTypedAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio,
                                    const char *type);

/* One format alone; quality from 0 to 100. */
bool IMG_SaveANIAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio);
bool IMG_SaveAPNGAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio);
bool IMG_SaveAVIFAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio, int quality);
bool IMG_SaveGIFAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio);
bool IMG_SaveWEBPAnimationToStream(IMG_Animation *animation, VYR_IOStream *destination, bool closeio, int quality);

/* What a file tells about itself: in the properties of a decoder, and in those that an encoder is created with. Texts,
   then numbers. */
#define IMG_PROP_METADATA_TITLE "VYR_image.metadata.title"
#define IMG_PROP_METADATA_AUTHOR "VYR_image.metadata.author"
#define IMG_PROP_METADATA_DESCRIPTION "VYR_image.metadata.description"
#define IMG_PROP_METADATA_COPYRIGHT "VYR_image.metadata.copyright"
#define IMG_PROP_METADATA_CREATION_TIME "VYR_image.metadata.creation_time"
#define IMG_PROP_METADATA_FRAME_COUNT "VYR_image.metadata.frame_count"
#define IMG_PROP_METADATA_LOOP_COUNT "VYR_image.metadata.loop_count" /* how often it plays; 0: for ever */

/* A decoder gives the frames one at a time. It belongs to one thread at a time. */
typedef struct IMG_AnimationDecoder IMG_AnimationDecoder;

typedef enum IMG_AnimationDecoderStatus {
  IMG_DECODER_STATUS_INVALID = -1, /* no decoder */
  IMG_DECODER_STATUS_OK,
  IMG_DECODER_STATUS_FAILED,  /* the last frame could not be had: VYR_GetError */
  IMG_DECODER_STATUS_COMPLETE /* there are no more frames */
} IMG_AnimationDecoderStatus;

/* New decoders, or NULL with an error. Close them with IMG_CloseAnimationDecoder. The file's ending, or type, names the
   format; files of other formats give one frame. */
IMG_AnimationDecoder *IMG_CreateAnimationDecoder(const char *file);
IMG_AnimationDecoder *IMG_CreateAnimationDecoderForStream(VYR_IOStream *source, bool closeio, const char *type);
/* From the properties IMG_PROP_DECODER_... */
IMG_AnimationDecoder *IMG_CreateAnimationDecoderWithProperties(VYR_PropertiesID properties);

/* The next frame as a new surface, and how long it is shown, in milliseconds or the unit that was asked for. False at
   the end and with an error: the status tells which. Either pointer may be NULL. */
bool IMG_GetAnimationDecoderFrame(IMG_AnimationDecoder *decoder, VYR_Surface **frame, uint64_t *duration);
IMG_AnimationDecoderStatus IMG_GetAnimationDecoderStatus(IMG_AnimationDecoder *decoder);

/* The first frame comes next. */
bool IMG_ResetAnimationDecoder(IMG_AnimationDecoder *decoder);

/* The metadata, or 0 with an error. It belongs to the decoder. */
VYR_PropertiesID IMG_GetAnimationDecoderProperties(IMG_AnimationDecoder *decoder);
bool IMG_CloseAnimationDecoder(IMG_AnimationDecoder *decoder);

/* An encoder takes frames one at a time, all of the same size. It belongs to one thread at a time. */
typedef struct IMG_AnimationEncoder IMG_AnimationEncoder;

/* New encoders, or NULL with an error. The file's ending, or type, names the format. */
IMG_AnimationEncoder *IMG_CreateAnimationEncoder(const char *file);
IMG_AnimationEncoder *IMG_CreateAnimationEncoderForStream(VYR_IOStream *destination, bool closeio, const char *type);
/* From the properties IMG_PROP_ENCODER_... and the metadata. */
IMG_AnimationEncoder *IMG_CreateAnimationEncoderWithProperties(VYR_PropertiesID properties);

/* Adds a frame, which stays the caller's. False with an error. */
bool IMG_AddAnimationEncoderFrame(IMG_AnimationEncoder *encoder, VYR_Surface *frame, uint64_t duration);
/* The file is whole when this returns true, and only then replaces an older one. The encoder is gone in any case. */
bool IMG_CloseAnimationEncoder(IMG_AnimationEncoder *encoder);

/* What decoders and encoders are created from: a file's name, or a stream with a type. */
#define IMG_PROP_DECODER_FILE "VYR_image.animation_decoder.create.filename"
#define IMG_PROP_DECODER_STREAM "VYR_image.animation_decoder.create.iostream"
#define IMG_PROP_DECODER_CLOSE_STREAM "VYR_image.animation_decoder.create.iostream.autoclose" /* at its end */
#define IMG_PROP_DECODER_TYPE "VYR_image.animation_decoder.create.type"
#define IMG_PROP_ENCODER_FILE "VYR_image.animation_encoder.create.filename"
#define IMG_PROP_ENCODER_STREAM "VYR_image.animation_encoder.create.iostream"
#define IMG_PROP_ENCODER_CLOSE_STREAM "VYR_image.animation_encoder.create.iostream.autoclose"
#define IMG_PROP_ENCODER_TYPE "VYR_image.animation_encoder.create.type"

/* For both: the unit of durations, numerator / denominator seconds, instead of 1 / 1000; and whether the metadata is
   left out. */
#define IMG_PROP_TIME_NUMERATOR "VYR_image.animation_encoder.create.timebase.numerator"
#define IMG_PROP_TIME_DENOMINATOR "VYR_image.animation_encoder.create.timebase.denominator"
#define IMG_PROP_METADATA_IGNORE "VYR_image.metadata.ignore_props"

/* For GIF decoders: only the first frame, with its few colours if it fills the picture. */
#define IMG_PROP_DECODER_GIF_SINGLE_IMAGE "VYR_image.animation_decoder.create.gif.single_image"

/* For encoders: the quality from 0 to 100. For GIF files also the number of colours, a power of 2 up to 256, which of
   them is the transparent one, and whether all frames get the colours of the first, which is faster. */
#define IMG_PROP_ENCODER_QUALITY "VYR_image.animation_encoder.create.quality"
#define IMG_PROP_ENCODER_GIF_COLORS "VYR_image.animation_encoder.create.gif.num_colors"
#define IMG_PROP_ENCODER_GIF_TRANSPARENT_INDEX "VYR_image.animation_encoder.create.gif.transparent_color_index"
#define IMG_PROP_ENCODER_GIF_USE_TABLE "VYR_image.animation_encoder.create.gif.use_lut"

#ifdef __cplusplus
}
#endif
#endif
