/*
 * Collects what a material says about its OpenGL program and turns it into one that can draw. A
 * material first adds uniforms and lines of shader text, then looks up handles and sets values;
 * IsReady links the program once, and Program::Use hands over the values for drawing. Values stay
 * in the record until then, so setting them needs no OpenGL except for textures. Textures are
 * shared by all programs through gTextures. Program::Use and the upload expect the context to be
 * current, which they do not check themselves.
 */
#include "cinema/src/views/GlProgram.h"

#define GL_GLEXT_PROTOTYPES
#include <GL/glcorearb.h>

#include <bit>
#include <string>

#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/views/GlContext.h"

namespace {

constexpr char vertexText[] =
#include "material.vert.inc"
    ;
constexpr char fragmentText[] =
#include "material.frag.inc"
    ;

// The mark must be in the text, as replace throws for a position that find did not find; only its
// first occurrence is filled.
void Insert(std::string& text, std::string_view mark, std::string const& lines) {
  text.replace(text.find(mark), mark.size(), lines);
}

// Lines of mistakes are counted in the material's own text.
std::string Numbered(String const& lines) { return "#line 1\n" + lines.ToUtf8(); }

// Success is not tested here: a mistake shows when Build links, and its words are read from the
// shader then.
UInt32 Compile(GLenum kind, std::string const& text) {
  UInt32 const shader = glCreateShader(kind);
  char const* const source = text.c_str();
  glShaderSource(shader, 1, &source, nullptr);
  glCompileShader(shader);
  return shader;
}

// Textures that materials show, as long as anybody else holds the pixels.
class Textures {
 public:
  GlProgramFactory::Program::Texture Get(BaseBitmap const* bitmap) {
    // Entries go by pixel buffer, not by bitmap, so bitmaps that share pixels share a texture.
    std::shared_ptr<PixelBuffer> const pixels = bitmap ? ContentOf(*bitmap).pixels : nullptr;
    Int32 const changes = pixels ? ContentOf(*bitmap).changes.load() : 0;
    // A use count of 1 means that only this entry still holds the pixels; the local pointer above
    // adds one for the bitmap asked for. When the pixels have changed since the upload, the old
    // texture is dropped and a new one is made below.
    std::erase_if(mEntries, [&](Entry const& entry) {
      Bool const isOver =
          entry.pixels && (entry.pixels.use_count() == 1 || (entry.pixels == pixels && entry.changes != changes));
      if (isOver) glDeleteTextures(1, &entry.texture.name);
      return isOver;
    });
    // A null bitmap matches the entry without pixels, which is never erased.
    for (Entry const& entry : mEntries)
      if (entry.pixels == pixels) return entry.texture;
    // OpenGL may give a deleted name out again; the running number tells such textures apart for
    // GetLook.
    return mEntries.emplace_back(Entry{pixels, changes, {Upload(bitmap), ++mCount}}).texture;
  }

 private:
  struct Entry {
    std::shared_ptr<PixelBuffer> pixels;
    Int32 changes;
    GlProgramFactory::Program::Texture texture;
  };

  static UInt32 Upload(BaseBitmap const* bitmap) {
    Int32 const width = bitmap ? std::max(1, bitmap->GetWidth()) : 1,
                height = bitmap ? std::max(1, bitmap->GetHeight()) : 1;
    // White and opaque: without a bitmap, this single pixel is the texture.
    std::vector<Float32> pixels(std::size_t(width) * height * 4, 1.f);
    for (Int32 y = 0; bitmap && y < bitmap->GetHeight(); ++y)
      bitmap->ReadRow(0, y, width, &pixels[std::size_t(y) * width * 4]);
    UInt32 name = 0;
    glGenTextures(1, &name);
    glBindTexture(GL_TEXTURE_2D, name);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA16F, width, height, 0, GL_RGBA, GL_FLOAT, pixels.data());
    glGenerateMipmap(GL_TEXTURE_2D);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    constexpr Float32 Samples = 16;  // where they lie flat, or are much wider than high; older drivers know it, too
    glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_ANISOTROPY, Samples);
    return name;
  }

  std::vector<Entry> mEntries;
  UInt32 mCount = 0;
};
Textures gTextures;

}

// What materials tell their program

GlProgramFactory::GlProgramFactory() : mProgram(std::make_unique<Program>()) {}
GlProgramFactory::~GlProgramFactory() {
  for (auto const& [place, description] : mProgram->descriptions) description.release(description.data);
  if (mProgram->name && GlContext::Use()) glDeleteProgram(mProgram->name);
}

void* GlProgramFactory::_IncreaseBufferSize(GlGetIdentity* identity, Int32 size, Int32, char const*) {
  std::vector<UChar>& bytes = identity->identity->bytes;
  bytes.resize(bytes.size() + std::max(size, 0));
  // Points at the first new byte and holds only until the next call, which may move the vector.
  // Negative sizes add nothing.
  return bytes.data() + bytes.size() - std::max(size, 0);
}

void* GlProgramFactory::GetDescriptionData(Int32 objectIndex, Int32 dataIndex, void* (*alloc)(), void (*release)(void*),
                                           Bool (*)(GlReadDescriptionData*, void*),
                                           Bool (*)(GlWriteDescriptionData*, void const*)) {
  // alloc is only called for a new pair of indices; later calls get the same data, which the
  // destructor gives to release.
  auto const [place, isNew] =
      mProgram->descriptions.try_emplace({objectIndex, dataIndex}, Program::Description{nullptr, release});
  if (isNew) place->second.data = alloc();
  return place->second.data;
}

String GlProgramFactory::AddUniformParameter(GlProgramType, GlUniformParamType type, char const* name) {
  // The number in front keeps names unique when a material adds the same one twice: a first "size"
  // becomes u1_size, the next u2_size.
  String const assigned = "u" + IntToString(mProgram->uniforms.size() + 1) + "_" + String(name);
  mProgram->uniforms.push_back({type, assigned});
  mProgram->record.uniforms.push_back(assigned);
  return assigned;
}

Int64 GlProgramFactory::GetParameterHandle(GlProgramType, char const* assignedName) {
  std::vector<Program::Uniform> const& uniforms = mProgram->uniforms;
  // Handles are the index plus one, so 0 can mean unknown; the setters ignore it through Find.
  for (std::size_t i = 0; i < uniforms.size(); ++i)
    if (uniforms[i].name == String(assignedName)) return Int64(i) + 1;
  return 0;
}

void GlProgramFactory::AddErrorHandler(GlErrorHandler handler) { mProgram->errorHandlers.push_back(handler); }
void GlProgramFactory::StartLightLoop() { mProgram->isInLightLoop = true; }
void GlProgramFactory::AddLine(GlProgramType program, String const& text) {
  // The vertex program has no light loop: its lines stay in one text even after StartLightLoop.
  Program::Text& part = program == GlProgramType::Vertex ? mProgram->vertex : mProgram->fragment;
  (mProgram->isInLightLoop && program == GlProgramType::Fragment ? part.lightLines : part.lines) += text + "\n";
  mProgram->record.lines.push_back(text);
}

void GlProgramFactory::SetParameterReal(Int64 handle, Float32 value) {
  if (mProgram->Find(handle)) mProgram->record.values[handle] = GeData(Float(value));
}
void GlProgramFactory::SetParameterReal4(Int64 handle, Float32 const* values) {
  if (!mProgram->Find(handle)) return;
  BaseContainer parts;
  for (Int32 i = 0; i < 4; ++i) parts.SetFloat(i, values[i]);
  mProgram->record.values[handle] = GeData(parts);
}
void GlProgramFactory::SetParameterUint(Int64 handle, UInt32 value) {
  if (mProgram->Find(handle)) mProgram->record.values[handle] = GeData(Int32(value));
}
void GlProgramFactory::SetParameterTexture2D(Int64 handle, BaseBitmap const* bitmap, Int32, DRAW_ALPHA, void*) {
  Program::Uniform* const uniform = mProgram->Find(handle);
  if (!uniform) return;
  // The record keeps only the width, 0 for no bitmap, which HasTexturesOf compares later.
  mProgram->record.values[handle] = GeData(bitmap ? bitmap->GetWidth() : 0);
  if (GlContext::Use()) uniform->texture = gTextures.Get(bitmap);
}

Bool GlProgramFactory::WriteParameter(GlWriteDescriptionData* data, Int64 value) {
  data->values.push_back(value);
  return true;
}
Bool GlProgramFactory::ReadParameter(GlReadDescriptionData* data, Int64& value) {
  if (data->next >= data->values.size()) return false;
  value = data->values[data->next++];
  return true;
}

GlRecord const& GlProgramFactory::GetRecord() const { return mProgram->record; }
Bool GlProgramFactory::IsReady() {
  // Building happens once, even when it fails, so lines added later no longer reach the program.
  if (!mProgram->isBuilt && GlContext::Use()) mProgram->Build();
  return mProgram->name != 0;
}

// What OpenGL makes of it

GlProgramFactory::Program::Uniform* GlProgramFactory::Program::Find(Int64 handle) {
  return handle > 0 && std::size_t(handle) <= uniforms.size() ? &uniforms[handle - 1] : nullptr;
}

void GlProgramFactory::Program::Build() {
  isBuilt = true;
  std::string declared;
  for (Uniform const& uniform : uniforms) {
    char const* const type = uniform.type == GlUniformParamType::OneFloat     ? "float "
                             : uniform.type == GlUniformParamType::FourFloats ? "vec4 "
                             : uniform.type == GlUniformParamType::OneInteger ? "uint "
                                                                              : "sampler2D ";
    declared += "uniform " + (type + uniform.name.ToUtf8()) + ";\n";
  }
  std::string vertexSource = vertexText, fragmentSource = fragmentText;
  // Both texts get every uniform, whichever program it was added for.
  Insert(vertexSource, "//UNIFORMS", declared);
  Insert(vertexSource, "//LINES", Numbered(vertex.lines));
  Insert(fragmentSource, "//UNIFORMS", declared);
  Insert(fragmentSource, "//LINES", Numbered(fragment.lines));
  Insert(fragmentSource, "//LIGHT LINES", Numbered(fragment.lightLines));

  UInt32 const shaders[] = {Compile(GL_VERTEX_SHADER, vertexSource), Compile(GL_FRAGMENT_SHADER, fragmentSource)};
  name = glCreateProgram();
  for (UInt32 const shader : shaders) glAttachShader(name, shader);
  glLinkProgram(name);
  Int32 isLinked = 0;
  glGetProgramiv(name, GL_LINK_STATUS, &isLinked);

  // The first words that the compiler has to say are those about the mistake.
  if (!isLinked) {
    std::string words(4096, '\0');
    Int32 length = 0;
    // Stops at the first shader with something to say; the linker's words are asked for only when
    // both were silent.
    for (UInt32 const shader : shaders)
      if (length == 0) glGetShaderInfoLog(shader, Int32(words.size()), &length, words.data());
    if (length == 0) glGetProgramInfoLog(name, Int32(words.size()), &length, words.data());
    words.resize(length);
    while (words.ends_with('\n')) words.pop_back();
    record.errors.push_back("A material's OpenGL program does not work: " + String(words.c_str()));
    for (GlErrorHandler const handler : errorHandlers) handler(record.errors.back());
    // A name of 0 makes IsReady false from now on.
    glDeleteProgram(std::exchange(name, 0));
  }
  // Attached shaders are only marked here; OpenGL frees them with the program.
  for (UInt32 const shader : shaders) glDeleteShader(shader);
}

UInt64 GlProgramFactory::Program::GetLook() const {
  UInt64 look = name;
  // Each step depends on the number so far, so the order of the values counts as well as the
  // values themselves.
  auto const add = [&look](Float value) { look = (look ^ std::bit_cast<UInt64>(value)) * 0x100000001B3 + 1; };
  for (auto const& [handle, value] : record.values) {
    GeData data = value;
    add(Float(handle));
    if (BaseContainer const* const parts = data.FindContainer())
      for (Int32 i = 0; i < 4; ++i) add(parts->GetFloat(i));
    else
      add(data.GetFloat());
  }
  // Texture numbers count too, since the record holds only a bitmap's width.
  for (Uniform const& uniform : uniforms) add(uniform.texture.number);
  return look ? look : 1;
}

Bool GlProgramFactory::Program::HasTexturesOf(Int32 size) const {
  // True unless a set texture is narrower than size; a width of 0 is a missing bitmap and does not
  // count.
  for (auto const& [handle, value] : record.values)
    if (uniforms[handle - 1].type == GlUniformParamType::Texture2D && value.GetInt32() > 0 && value.GetInt32() < size)
      return false;
  return true;
}

Int32 GlProgramFactory::Program::GetLocation(char const* uniform) const { return glGetUniformLocation(name, uniform); }

void GlProgramFactory::Program::Forget() {
  record.values.clear();
  for (Uniform& uniform : uniforms) uniform.texture = {};
}

void GlProgramFactory::Program::Use() {
  glUseProgram(name);
  Int32 unit = FirstTextureUnit;
  for (std::size_t i = 0; i < uniforms.size(); ++i) {
    Uniform const& uniform = uniforms[i];
    Int32 const location = GetLocation(uniform.name.ToUtf8().c_str());
    // OpenGL gives -1 for uniforms that the linked program does not use; they take no texture unit
    // either.
    if (location < 0) continue;
    // Values are kept by handle, hence i + 1. A uniform without one gets what an empty GeData
    // yields.
    GeData value = record.values.contains(i + 1) ? record.values[i + 1] : GeData();
    switch (uniform.type) {
      case GlUniformParamType::OneFloat:
        glUniform1f(location, Float32(value.GetFloat()));
        break;
      case GlUniformParamType::FourFloats: {
        BaseContainer* const parts = value.FindContainer();
        Float32 numbers[4] = {};
        for (Int32 part = 0; parts && part < 4; ++part) numbers[part] = Float32(parts->GetFloat(part));
        glUniform4fv(location, 1, numbers);
        break;
      }
      case GlUniformParamType::OneInteger:
        glUniform1ui(location, UInt32(value.GetInt32()));
        break;
      case GlUniformParamType::Texture2D:
        glActiveTexture(GL_TEXTURE0 + unit);
        // A sampler without a texture reads the white pixel, which is uploaded when first needed.
        glBindTexture(GL_TEXTURE_2D, uniform.texture.name ? uniform.texture.name : gTextures.Get(nullptr).name);
        glUniform1i(location, unit++);
    }
  }
}
