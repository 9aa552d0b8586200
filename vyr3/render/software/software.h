// The software driver, and its drawing for other drivers that put pictures together in memory. One thread a renderer.
#pragma once
#include "pixels/rotate.h"
#include "render/render_p.h"
#include "triangle.h"

extern const VYR_RenderDriver SW_RenderDriver;
bool SW_CreateRendererForSurface(VYR_Renderer *renderer, VYR_Surface *surface, VYR_PropertiesID properties);

// The vertex data of commands that are drawn here: VYR_Point for points and lines, VYR_Rect for rectangles,
// TriangleVertex for triangles, and these for copies. In pixels; what is drawn counts from the viewport's corner.
struct CopyData {
  VYR_Rect source, destination;
};
struct TurnedCopyData {
  VYR_Rect source, destination;
  Turn turn;
};

// Draws the commands from first on, up to end (null: all), onto a surface; a command that fails ends alone. Until one
// of them sets the viewport or the clip rectangle, that of the surface counts. The vertex data may change on the way.
// surface_of gives the picture of a texture. False when the surface's pixels can't be had.
bool SW_DrawCommands(VYR_Surface *surface, VYR_RenderCommand *first, const VYR_RenderCommand *end, void *vertices,
                     VYR_Surface *(*surface_of)(RenderTexture *texture));
