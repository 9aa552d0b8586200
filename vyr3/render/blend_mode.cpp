// Blend modes made of factors and operations. Any thread.
#include "render_p.h"

// Packs two factors and an operation for colour, and the same for alpha, into one number and
// translates between that number and the named modes. Composing and expanding search one table in
// opposite directions, so a combination that has a name comes back as that name. A mode the table
// lacks stands for its own packed number, and the renderer's backend decides whether it is
// supported.
struct NamedMode {
  VYR_BlendMode mode;
  uint32_t parts;
};
static constexpr NamedMode kNamedModes[] = {{VYR_BLEND_NONE, 0x01210121},
                                            {VYR_BLEND_ALPHA, 0x06210651},
                                            {VYR_BLEND_ADD, 0x02110251},
                                            {VYR_BLEND_MODULATE, 0x02110311},
                                            {VYR_BLEND_MULTIPLY, 0x02110671},
                                            {VYR_BLEND_ALPHA_PREMULTIPLIED, 0x06210621},
                                            {VYR_BLEND_ADD_PREMULTIPLIED, 0x02110221}};

VYR_BlendMode VYR_ComposeCustomBlendMode(VYR_BlendFactor source_color, VYR_BlendFactor destination_color,
                                         VYR_BlendOperation color_operation, VYR_BlendFactor source_alpha,
                                         VYR_BlendFactor destination_alpha, VYR_BlendOperation alpha_operation) {
  // Each value must fit its four bits. Operation 1 with factors 5 and 6 for colour, and 1 with 2
  // and 6 for alpha, give 0x06210651, which is VYR_BLEND_ALPHA.
  uint32_t parts = uint32_t(color_operation) | uint32_t(source_color) << 4 | uint32_t(destination_color) << 8 |
                   uint32_t(alpha_operation) << 16 | uint32_t(source_alpha) << 20 | uint32_t(destination_alpha) << 24;
  for (const NamedMode &named : kNamedModes) {
    if (named.parts == parts) return named.mode;
  }
  return VYR_BlendMode(parts);
}

uint32_t VYR_ExpandBlendMode(VYR_BlendMode mode) {
  for (const NamedMode &named : kNamedModes) {
    if (named.mode == mode) return named.parts;
  }
  return mode;
}

bool VYR_IsSupportedBlendMode(VYR_Renderer *renderer, VYR_BlendMode mode) {
  for (const NamedMode &named : kNamedModes) {
    if (named.mode == mode) return true;
  }
  return renderer->ops.supports_blend_mode(renderer, mode);
}
