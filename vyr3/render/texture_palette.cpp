// The colours of indexed textures. Textures that share a palette share what the driver made of it. One thread a
// renderer.
#include "base/owner.h"
#include "base/surface.h"
#include "core/hash_table.h"
#include "pixels/format_p.h"
#include "render_p.h"

// Ties palettes to indexed textures. The table renderer->palettes maps a public palette to one
// counted driver record, which Share finds or makes and Release gives back. VYR_SetTexturePalette
// only makes the tie; colours are handed on later by VYR_UpdateTexturePalette, which compares
// version numbers to skip needless work. A texture with a native companion has no driver record:
// its indexes are drawn in colour into the companion instead.
static void Release(RenderTexture *texture) {
  VYR_Renderer *renderer = texture->renderer;
  VYR_TexturePalette *shared = texture->palette;
  if (shared && --shared->refcount == 0) {
    renderer->ops.destroy_palette(renderer, shared);
    VYR_RemoveFromHashTable(renderer->palettes, texture->public_palette);  // frees it
  }
  texture->palette = nullptr;
  // The palette's address is the table's key, so the record has to leave the table before this
  // holder is given up.
  VYR_DestroyPalette(texture->public_palette);
  texture->public_palette = nullptr;
}

// Two textures with one palette bring refcount to 2, and the driver's part goes when the second
// lets go. The table doesn't hold the palette itself: the textures that share the record do.
static VYR_TexturePalette *Share(VYR_Renderer *renderer, const VYR_Palette *palette) {
  const void *found;
  if (VYR_FindInHashTable(renderer->palettes, palette, &found)) {
    auto *shared = static_cast<VYR_TexturePalette *>(const_cast<void *>(found));
    ++shared->refcount;
    return shared;
  }
  auto *made = AllocateRecord<VYR_TexturePalette>();
  if (!made) return nullptr;
  made->refcount = 1;
  if (renderer->ops.create_palette(renderer, made) &&
      VYR_InsertIntoHashTable(renderer->palettes, palette, made, false)) {
    return made;
  }
  // This also runs when create_palette failed, so a driver's destroy_palette must cope with a
  // record that is half made.
  renderer->ops.destroy_palette(renderer, made);
  VYR_FreeMemory(made);
  return nullptr;
}

bool VYR_SetTexturePalette(VYR_Texture *handle, VYR_Palette *palette) {
  if (!CheckTexture(handle)) return false;
  RenderTexture *texture = Inside(handle);
  if (!IsIndexed(texture->format)) return VYR_SetError("Texture isn't palettized format");
  // Four bits allow 16 colours and eight allow 256; fewer are accepted.
  if (palette && palette->ncolors > 1 << BitsOf(texture->format))
    return VYR_SetError("Palette doesn't match surface format");
  // Changed colours in the same palette need no new tie: its version tells.
  if (palette == texture->public_palette) return true;
  VYR_Renderer *renderer = texture->renderer;
  // Commands that are still queued were meant for the old palette.
  FinishCommandsOf(renderer, texture->last_command_generation);
  Release(texture);
  texture->palette_version = 0;
  if (palette && !texture->native) {
    texture->palette = Share(renderer, palette);
    // The old palette is already gone here, so a failure leaves the texture without one.
    if (!texture->palette) return false;
  }
  texture->public_palette = palette;
  if (palette) AddHolder(palette);
  if (texture->palette) renderer->ops.change_texture_palette(renderer, texture);
  return !texture->palette_surface || VYR_SetSurfacePalette(texture->palette_surface, palette);
}

VYR_Palette *VYR_GetTexturePalette(VYR_Texture *texture) {
  return CheckTexture(texture) ? Inside(texture)->public_palette : nullptr;
}

// Draws the indexes with their colours into the companion.
static bool ShowColors(RenderTexture *texture, const VYR_Rect &area) {
  VYR_Surface *surface;
  if (!VYR_LockTextureToSurface(texture->native, &area, &surface)) return false;
  // The locked surface begins at the area's corner, hence no target rectangle.
  bool drawn = VYR_BlitSurface(texture->palette_surface, &area, surface, nullptr);
  VYR_UnlockTexture(texture->native);
  return drawn;
}

bool VYR_UpdateTexturePalette(RenderTexture *texture) {
  if (!IsIndexed(texture->format)) return true;
  const VYR_Palette *palette = texture->public_palette;
  if (!palette) return VYR_SetError("Texture doesn't have a palette");
  if (texture->native) {
    // New colours can change any pixel, so the whole texture is drawn again; otherwise just the
    // part with new indexes.
    if (texture->palette_version != palette->version) texture->new_indexes = {0, 0, texture->w, texture->h};
    // On failure new_indexes stays, and the next call tries again.
    if (texture->new_indexes.w && !ShowColors(texture, texture->new_indexes)) return false;
    texture->new_indexes = {};
    texture->palette_version = palette->version;
    return true;
  }
  VYR_Renderer *renderer = texture->renderer;
  VYR_TexturePalette *shared = texture->palette;
  // The first texture drawn after a change passes the colours on; others that share the record
  // find the version equal.
  if (shared->version != palette->version) {
    if (!FinishCommandsOf(renderer, shared->last_command_generation) ||
        !renderer->ops.update_palette(renderer, shared, palette->ncolors, palette->colors)) {
      return false;
    }
    shared->version = palette->version;
  }
  // Marks the record as used by the commands being gathered now, so that the next change of
  // colours waits for them.
  shared->last_command_generation = renderer->render_command_generation;
  return true;
}
