#pragma once

#include "gui/multipass/passes/BasePassInterface.h"

// The kinds of passes that have parameters of their own. Each reads them where it builds its element (PassFamilies.cpp,
// LightPasses.cpp, MaskPass.cpp).
namespace Kestal::Nubrix::Multipass {

// Parts of the light by the way it came.
class ComponentsPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override;
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class NormalPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class UvwPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033784, "multipass_uvw"}; }
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class VelocityPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033788, "multipass_velocity"}; }
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

// Its limits may follow the scene (DistanceDataType): they are measured when the render starts.
class DepthPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033785, "multipass_depth"}; }
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class SamplingFocusInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1053235, "multipass_samplingfocus"}; }
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class IdPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033786, "multipass_id"}; }
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

// The beauty once more, with denoising, tone mapping and post effects of its own.
class VirtualBeautyPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033794, "multipass_virtualbeauty"}; }
  int getDiskLevel() const override { return 1; }
  void loadDefaults(ContainerWrapper) const override;
  void migrate(ContainerWrapper, int storedLevel) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class RawComponentsPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033790, "multipass_rawcomponents"}; }
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class SourceColorPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033791, "multipass_sourcecolor"}; }
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class CausticsPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1052787, "multipass_caustics"}; }
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

// White, or a colour channel, where objects and materials are that the pass names.
class MaskPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033787, "multipass_mask"}; }
  void loadDefaults(ContainerWrapper) const override;
  void descriptionHook(GeListNode*, Description*) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

// A shader on every surface.
class TexmapPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033792, "multipass_texmap"}; }
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

class WireColorPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

// The light of chosen lights, glowing objects and skies. One pass of a list may also take all that no other pass
// selects; edits keep it at one.
class LightSelectPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1033793, "multipass_lightselect"}; }
  void loadDefaults(ContainerWrapper) const override;
  bool setParameterHook(GeListNode&, DescID const&, WrappedGeData, DESCFLAGS_SET) const override;
  void passInserted(GeListNode&) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;

 private:
  // Gives the pass the rest, unless another one has it.
  static void ensureSinglePassInRestMode(GeListNode&, bool showMessage);
};

// The picture that is mixed anew from the light-select passes.
class LightMixPassInterface final : public BasePassInterface {
 public:
  using BasePassInterface::BasePassInterface;
  DescriptionResource getDescription() const override { return {1039135, "multipass_lightmix"}; }
  void loadDefaults(ContainerWrapper) const override;
  Optional<RenderElementData> buildPass(GeListNode const*, PassInitializationData const&) const override;
};

}
