#pragma once

#include "cinema/BaseShader.h"
#include "cinema/CustomData.h"

// What lies in parameter 1001 of a layer shader: custom data 1011131. First layer on top.
class LayerList : public CustomDataType {
 public:
  static constexpr Int32 type = 1011131;
  LayerShaderLayer* GetFirst() const { return mFirst.get(); }

  // For readable documents. Null: no such kind, or a folder that is none.
  LayerShaderLayer* Append(Int32 kind, String const& name, LayerShaderLayer* folder);
  LayerShaderLayer* InsertOnTop(Int32 kind);   // null: no such kind
  void Remove(LayerShaderLayer const& layer);  // with all that lies in it
  static String const& GetOwnName(LayerShaderLayer const& layer) { return layer.mName; }
  static BaseContainer const& GetParameters(LayerShaderLayer const& layer) { return layer.mParameters; }

  Bool Read(HyperFile&);  // a stream that breaks off leaves the layers read so far and answers false
  Bool Write(HyperFile&) const;
  void CopyFrom(LayerList const&, AliasTrans*);
  Bool operator==(LayerList const&) const;

 private:
  using Owner = std::unique_ptr<LayerShaderLayer>;
  static Bool RemoveFrom(Owner& first, LayerShaderLayer const& layer);
  static Bool ReadLayers(HyperFile&, Owner& first, Int32 depth);
  static Bool ReadLayer(HyperFile&, LayerShaderLayer&, Int32 depth);
  static Bool WriteLayers(HyperFile&, LayerShaderLayer const* first, Int32& number);
  static void CopyLayers(LayerShaderLayer const* from, Owner& to, AliasTrans*);
  static Bool AreEqual(LayerShaderLayer const* a, LayerShaderLayer const* b);

  Owner mFirst;
};

void RegisterLayerListType();
