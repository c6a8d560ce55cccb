#include "conversion/scene/definitions/shaders/CinemaLayersShader.h"

#include "cinema/CustomData.h"
#include "cinema/HyperFile.h"

namespace Conversion::Shaders::Cinema {

using Kestal::SharedPtr;

void LayersShader::append(SharedPtr<Shader> const& shader, Float opacity, BlendMode mode) {
  mLayers.push_back({shader, opacity, mode});
}

void LayersShader::prepend(SharedPtr<Shader> const& shader, Float opacity, BlendMode mode) {
  mLayers.insert(0, {shader, opacity, mode});
}

bool LayersShader::save() {
  if (!getNode()) return false;
  Definition::save();
  if (mLayers.empty() || mIsSaved) return true;  // without new layers an existing shader keeps its own
  for (Layer const& layer : mLayers)
    if (layer.shader) layer.shader->save();
  mIsSaved = saveList();
  if (mIsSaved) saveShaders();
  return mIsSaved;
}

// The host takes new layers only from a file.
bool LayersShader::saveList() const {
  constexpr Int32 LIST = 1011131, LAYERS = 1001, IDENT = 1, LEVEL = 2;
  GeData list = GeData::MakeDefault(LIST);
  CustomDataType* const data = list.GetCustomData(LIST);
  AutoAlloc<MemoryFileStruct> const memory;
  AutoAlloc<HyperFile> const file;
  if (!data || !memory || !file) return false;
  ::Filename name;
  name.SetMemoryWrite(memory);

  if (!file->Open(IDENT, name, FILEOPEN::Write)) return false;
  constexpr Int32 MARK = 3, SHADER = 2, NUMBER = 4, FLAGS = 2;
  file->WriteInt32(mLayers.size());
  file->WriteInt32(MARK);
  for (Layer const& layer : mLayers) {
    file->WriteInt32(SHADER);
    file->WriteBool(false);
    file->WriteString(layer.getNode() ? layer.getNode()->GetName() : ::String());
    file->WriteInt32(NUMBER);
    file->WriteInt32(FLAGS);
    file->WriteInt32(Int32(layer.mode));
    file->WriteFloat(layer.opacity);
    file->WriteLink(nullptr);
    file->WriteBool(true);  // on
  }
  return file->Close() && file->Open(IDENT, name, FILEOPEN::Read) &&
         FindCustomDataType(LIST)->ReadData(data, file, LEVEL) && getNode()->SetParameter(LAYERS, list);
}

void LayersShader::saveShaders() const {
  constexpr Int32 SHADER = 2002;
  LayerShaderLayer* target = static_cast<LayerShader*>(getNode())->GetFirstLayer();
  for (Layer const& layer : mLayers) {
    if (!target) return;
    if (BaseShader* const shader = layer.getNode()) {
      if (layer.shader->ownsNode()) getNode()->InsertShader(layer.shader->releaseNode());
      target->SetParameter(SHADER, GeData(shader));
    }
    target = target->GetNext();
  }
}

}
