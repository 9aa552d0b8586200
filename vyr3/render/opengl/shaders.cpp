// The programs of the OpenGL driver: what its plain drawing can't do. One that fails to compile is left out.
#include <vyr3/log.h>

#include <cstring>

#include "core/debug_trace.h"
#include "opengl_p.h"

#define FOR_EACH_SHADER_FUNCTION(DO)                                                                      \
  DO(unsigned, glGetError, )                                                                              \
  DO(void, glAttachObjectARB, unsigned program, unsigned shader)                                          \
  DO(void, glCompileShaderARB, unsigned shader)                                                           \
  DO(unsigned, glCreateProgramObjectARB, )                                                                \
  DO(unsigned, glCreateShaderObjectARB, unsigned type)                                                    \
  DO(void, glDeleteObjectARB, unsigned object)                                                            \
  DO(void, glGetInfoLogARB, unsigned object, int most, int *length, char *log)                            \
  DO(void, glGetObjectParameterivARB, unsigned object, unsigned name, int *value)                         \
  DO(int, glGetUniformLocationARB, unsigned program, const char *name)                                    \
  DO(void, glLinkProgramARB, unsigned program)                                                            \
  DO(void, glShaderSourceARB, unsigned shader, int count, const char *const *strings, const int *lengths) \
  DO(void, glUniform1iARB, int place, int value)                                                          \
  DO(void, glUniform1fARB, int place, float value)                                                        \
  DO(void, glUniform3fARB, int place, float a, float b, float c)                                          \
  DO(void, glUniform4fARB, int place, float a, float b, float c, float d)                                 \
  DO(void, glUseProgramObjectARB, unsigned program)

struct GL_ShaderContext {
  FOR_EACH_SHADER_FUNCTION(DECLARE_GL_FUNCTION)
  bool rectangles;
  struct Program {
    unsigned program, vertex, fragment;
    bool has_params;
    float params[16];  // that it has now
  } programs[kShaderCount];
};

namespace {
constexpr char kSolidVertex[] = R"(
varying vec4 v_color;
void main() {
  gl_Position = gl_ModelViewProjectionMatrix * gl_Vertex;
  v_color = gl_Color;
})";
constexpr char kTexturedVertex[] = R"(
varying vec4 v_color;
varying vec2 v_uv;
void main() {
  gl_Position = gl_ModelViewProjectionMatrix * gl_Vertex;
  v_color = gl_Color;
  v_uv = vec2(gl_MultiTexCoord0);
})";

#define INPUTS "varying vec4 v_color;\nvarying vec2 v_uv;\nuniform sampler2D tex0;\n"
#define MAIN(color) "void main() { gl_FragColor = " color " * v_color; }\n"

// The nearest texel with edges one pixel wide, whatever the size.
#define PIXEL_ART                                                       \
  "uniform vec4 texel_size;\n"                                          \
  "vec2 PixelArt(vec2 uv) {\n"                                          \
  "  vec2 box = clamp(fwidth(uv) * texel_size.zw, 1e-5, 1.0);\n"        \
  "  vec2 t = uv * texel_size.zw - 0.5 * box;\n"                        \
  "  vec2 offset = smoothstep(vec2(1.0) - box, vec2(1.0), fract(t));\n" \
  "  return (floor(t) + 0.5 + offset) * texel_size.xy;\n"               \
  "}\n"
// Its coordinates jump at the edges; the size of a texel must not.
#define PIXEL_ART_TEXTURE                            \
  "#extension GL_ARB_shader_texture_lod : require\n" \
  "#ifdef texture2D\n"                               \
  "#define textureGrad texture2DRectGradARB\n"       \
  "#else\n"                                          \
  "#define textureGrad texture2DGradARB\n"           \
  "#endif\n" INPUTS PIXEL_ART "vec4 Texel() { return textureGrad(tex0, PixelArt(v_uv), dFdx(v_uv), dFdy(v_uv)); }\n"

#define PALETTE                                                           \
  INPUTS                                                                  \
  "uniform sampler2D tex1;\n"                                             \
  "vec4 Lookup(vec2 uv) {\n"                                              \
  "  float index = texture2D(tex0, uv).r * 255.0;\n"                      \
  "  return texture2D(tex1, vec2((index + 0.5) * PALETTE_WIDTH, 0.5));\n" \
  "}\n"
#define PALETTE_LINEAR                                                                                   \
  "vec4 Mixed(vec2 uv) {\n"                                                                              \
  "  vec2 t = uv * texel_size.zw + 0.5, f = fract(t);\n"                                                 \
  "  vec2 lo = (floor(t) - 0.5) * texel_size.xy, hi = (floor(t) + 0.5) * texel_size.xy;\n"               \
  "  vec4 a = Lookup(lo), b = Lookup(vec2(lo.x, hi.y)), c = Lookup(vec2(hi.x, lo.y)), d = Lookup(hi);\n" \
  "  return mix(mix(a, b, f.y), mix(c, d, f.y), f.x);\n"                                                 \
  "}\n"

#define YUV(declarations, chroma)                                                                     \
  INPUTS declarations                                                                                 \
      "uniform vec3 Yoffset, Rcoeff, Gcoeff, Bcoeff;\n"                                               \
      "void main() {\n"                                                                               \
      "  vec2 uv = v_uv * UVCoordScale;\n"                                                            \
      "  vec3 yuv = vec3(texture2D(tex0, v_uv).r, " chroma                                            \
      ") + Yoffset;\n"                                                                                \
      "  gl_FragColor = vec4(dot(yuv, Rcoeff), dot(yuv, Gcoeff), dot(yuv, Bcoeff), 1.0) * v_color;\n" \
      "}\n"
#define NV(pair) YUV("uniform sampler2D tex1;\n", "texture2D(tex1, uv)." pair)

constexpr const char *kFragments[kShaderCount] = {
    nullptr,
    "varying vec4 v_color;\nvoid main() { gl_FragColor = v_color; }\n",
    PALETTE MAIN("Lookup(v_uv)"),
    PALETTE PIXEL_ART PALETTE_LINEAR MAIN("Mixed(PixelArt(v_uv))"),
    INPUTS MAIN("vec4(texture2D(tex0, v_uv).rgb, 1.0)"),
    PIXEL_ART_TEXTURE MAIN("vec4(Texel().rgb, 1.0)"),
    INPUTS MAIN("texture2D(tex0, v_uv)"),
    PIXEL_ART_TEXTURE MAIN("Texel()"),
    YUV("uniform sampler2D tex1;\nuniform sampler2D tex2;\n", "texture2D(tex1, uv).r, texture2D(tex2, uv).r"),
    NV("ra"),  // the pair is luminance and alpha
    NV("ar"),
};

constexpr char kPlainPrefix[] = "#define UVCoordScale 1.0\n#define PALETTE_WIDTH (1.0 / 256.0)\n";
constexpr char kRectanglePrefix[] =
    "#define sampler2D sampler2DRect\n#define texture2D texture2DRect\n#define UVCoordScale 0.5\n"
    "#define PALETTE_WIDTH 1.0\n";

int ParameterCount(GLShader shader) {
  switch (shader) {
    case kPalettePixelArtShader:
    case kRGBPixelArtShader:
    case kRGBAPixelArtShader:
      return 4;
    default:
      return shader >= kYUVShader ? 16 : 0;
  }
}

bool Compile(GL_ShaderContext *context, unsigned shader, const char *prefix, const char *source) {
  const char *const strings[] = {"", prefix, source};
  int compiled = 0, length = 0;
  context->glShaderSourceARB(shader, 3, strings, nullptr);
  context->glCompileShaderARB(shader);
  context->glGetObjectParameterivARB(shader, GL_COMPILE_STATUS, &compiled);
  if (compiled) return true;
  context->glGetObjectParameterivARB(shader, GL_INFO_LOG_LENGTH, &length);
  auto *log = static_cast<char *>(VYR_AllocateZeroedMemory(1, size_t(length > 0 ? length : 0) + 1));
  if (log) context->glGetInfoLogARB(shader, length, nullptr, log);
  VYR_LogDebug(VYR_LOG_CATEGORY_RENDER, "Failed to compile shader:");
  for (const char *each : {strings[0], strings[1], strings[2], static_cast<const char *>(log)})
    if (each) VYR_LogDebug(VYR_LOG_CATEGORY_RENDER, "%s", each);
  VYR_FreeMemory(log);
  return false;
}

void Link(GL_ShaderContext *context, GL_ShaderContext::Program *program, GLShader kind) {
  context->glAttachObjectARB(program->program, program->vertex);
  context->glAttachObjectARB(program->program, program->fragment);
  context->glLinkProgramARB(program->program);
  int linked = 0;
  context->glGetObjectParameterivARB(program->program, GL_LINK_STATUS, &linked);
  if (linked || !DebugTraceEnabled()) return;
  char log[1024] = "";
  context->glGetInfoLogARB(program->program, sizeof log, nullptr, log);
  VYR_SYS_DebugTrace("CompileShaderProgram", "Shader[%d] link error LOG=%s", int(kind), log);
}

bool CompileShaderProgram(GL_ShaderContext *context, GLShader kind, GL_ShaderContext::Program *program) {
  while (context->glGetError()) {
  }
  program->program = context->glCreateProgramObjectARB();
  program->vertex = context->glCreateShaderObjectARB(GL_VERTEX_SHADER);
  if (!Compile(context, program->vertex, "", kind == kSolidShader ? kSolidVertex : kTexturedVertex)) return false;
  program->fragment = context->glCreateShaderObjectARB(GL_FRAGMENT_SHADER);
  if (!Compile(context, program->fragment, context->rectangles ? kRectanglePrefix : kPlainPrefix, kFragments[kind]))
    return false;
  Link(context, program, kind);
  context->glUseProgramObjectARB(program->program);
  for (int i = 0; i < 4; ++i) {
    const char name[] = {'t', 'e', 'x', char('0' + i), 0};
    const int place = context->glGetUniformLocationARB(program->program, name);
    if (place >= 0) context->glUniform1iARB(place, i);
  }
  context->glUseProgramObjectARB(0);
  return !context->glGetError();
}

void DeleteProgram(GL_ShaderContext *context, GL_ShaderContext::Program *program) {
  for (unsigned object : {program->vertex, program->fragment, program->program})
    if (object) context->glDeleteObjectARB(object);
  *program = {};
}

bool FindFunctions(GL_ShaderContext *context) {
  bool whole = true;
#define FIND(result, name, ...) whole = FindGLFunction(#name, context->name) && whole;
  FOR_EACH_SHADER_FUNCTION(FIND)
#undef FIND
  return whole;
}
}  // namespace

GL_ShaderContext *GL_CreateShaderContext(bool rectangles) {
  for (const char *extension :
       {"GL_ARB_shader_objects", "GL_ARB_shading_language_100", "GL_ARB_vertex_shader", "GL_ARB_fragment_shader"})
    if (!VYR_GL_ExtensionSupported(extension)) return nullptr;
  auto *context = AllocateRecord<GL_ShaderContext>();
  if (!context) return nullptr;
  if (!FindFunctions(context)) return VYR_FreeMemory(context), nullptr;
  context->rectangles = rectangles;
  for (int kind = kSolidShader; kind < kShaderCount; ++kind) {
    GL_ShaderContext::Program *program = &context->programs[kind];
    if (!CompileShaderProgram(context, GLShader(kind), program)) DeleteProgram(context, program);
  }
  return context;
}

void GL_DestroyShaderContext(GL_ShaderContext *context) {
  if (!context) return;
  for (auto &program : context->programs) DeleteProgram(context, &program);
  VYR_FreeMemory(context);
}

bool GL_HasShader(const GL_ShaderContext *context, GLShader shader) {
  return context && context->programs[shader].program;
}

void GL_SelectShader(GL_ShaderContext *context, GLShader shader, const float *params) {
  GL_ShaderContext::Program &program = context->programs[shader];
  context->glUseProgramObjectARB(program.program);
  const size_t size = size_t(ParameterCount(shader)) * sizeof(float);
  if (!params || !size || !program.program) return;
  if (program.has_params && !memcmp(program.params, params, size)) return;
  auto place = [&](const char *name) { return context->glGetUniformLocationARB(program.program, name); };
  if (size == 4 * sizeof(float)) {
    const int texel_size = place("texel_size");
    if (texel_size >= 0) context->glUniform4fARB(texel_size, params[0], params[1], params[2], params[3]);
  } else {
    constexpr const char *kNames[] = {"Yoffset", "Rcoeff", "Gcoeff", "Bcoeff"};
    for (int i = 0; i < 4; ++i) {
      const int vector = place(kNames[i]);
      if (vector >= 0) context->glUniform3fARB(vector, params[4 * i], params[4 * i + 1], params[4 * i + 2]);
    }
  }
  memcpy(program.params, params, size);
  program.has_params = true;
}
