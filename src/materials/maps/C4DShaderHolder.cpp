/*
 * Prepares a host shader for rendering and pairs that with its release. Construction notes what
 * the shader needs and, if the request asks for it, runs InitRender while the request is reachable
 * through the volume data. The release may come from the destructor, from an assignment or from an
 * explicit call, and frees render state only if this holder made it and the shader still exists.
 */
#include "materials/maps/C4DShaderHolder.h"

#include <utility>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "cinema/VolumeData.h"
#include "materials/utils/CinemaNoiseParameters.h"
#include "materials/utils/ShaderTree.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderSession.h"
#include "utils/ColorSpace.h"

namespace Kestal::Nubrix {

namespace {

// Marks the volume data as long as the host shader is prepared: renderer shaders inside it build their core maps with
// the same request.
Int32 prepareShader(BaseShader& shader, VolumeData* vd, BaseNubrixShader::BuildShaderData& request) {
  enum ColorProfile { Srgb = 0, Linear = 1 };
  InitRenderStruct init(request.document);
  // If neither case applies, the profile that the structure was made with stays.
  if (request.flags.has(ShaderFlag::NoColorConversion))
    init.colourProfile = Linear;
  else if (hasDisplayColors(init))
    init.colourProfile = Srgb;
  init.linearWorkflow = true;
  init.vd = vd;
  // Not the one that prepares them: an edit ends what the core renders, too.
  RenderSession const* const session = request.pool ? request.pool->getSession() : nullptr;
  if (session) init.thread = session->getRenderingThread();
  // Without volume data there is nowhere to leave the mark, so shaders inside learn nothing of the
  // request.
  if (!vd) return shader.InitRender(init);

  // The old values go back right after InitRender, so nested preparations each restore what they
  // found and no pointer to the request stays behind.
  Int32 const id = std::exchange(vd->customId, BaseNubrixShader::CORE_BUILD_MARK);
  void* const data = std::exchange(vd->customData, &request);
  Int32 const result = shader.InitRender(init);
  vd->customId = id;
  vd->customData = data;
  // When the host has prepared the shader for itself before, those inside lack the core's maps.
  if (result == InitRenderResult::Ok)
    visitShaders(shader, [&](BaseShader& inner) {
      BaseNubrixShader* const own = BaseNubrixShader::nubrixShaderCast(&inner);
      if (own) own->prepareForCore(request);
      return !own;
    });
  return result;
}

}

// The result starts as Ok, so a shader that is not to be prepared here counts as ready, and its
// release is left to others.
C4DShaderHolder::C4DShaderHolder(BaseShader& shader, VolumeData* vd, BaseNubrixShader::BuildShaderData& request)
    : mShader(&shader),
      mInitResult(InitRenderResult::Ok),
      mRenderInfo(shader.GetRenderInfo()),
      mRequiresVolumeData(requiresVolumeData(shader)),
      mInitialised(request.flags.has(ShaderFlag::InitializeShader)) {
  mAlive.SetLink(&shader);
  if (mInitialised) mInitResult = prepareShader(shader, vd, request);
}

// The default member values leave no shader in the target, so the assignment has nothing to
// release.
C4DShaderHolder::C4DShaderHolder(C4DShaderHolder&& other) noexcept { *this = std::move(other); }

C4DShaderHolder& C4DShaderHolder::operator=(C4DShaderHolder&& other) noexcept {
  if (this == &other) return *this;
  // Must come first, while the members still describe the old shader.
  removeShaderReference();
  // Emptying the source keeps its destructor from freeing the same render state again.
  mShader = std::exchange(other.mShader, nullptr);
  mAlive = other.mAlive;
  mInitResult = other.mInitResult;
  mRenderInfo = other.mRenderInfo;
  mRequiresVolumeData = other.mRequiresVolumeData;
  mInitialised = other.mInitialised;
  return *this;
}

C4DShaderHolder::~C4DShaderHolder() { removeShaderReference(); }

void C4DShaderHolder::removeShaderReference() {
  // Cleared before anything else, so a second call finds null and does nothing. The link is asked
  // because the bare pointer does not show whether the shader has been deleted.
  BaseShader* const shader = std::exchange(mShader, nullptr);
  if (shader && mInitialised && mInitResult == InitRenderResult::Ok && mAlive.ForceGetLink()) shader->FreeRender();
}

bool C4DShaderHolder::requiresVolumeData(BaseShader& shader) {
  constexpr int FIRST_SIMPLE = 5800, LAST_SIMPLE = 5833;
  constexpr int POINT_SHADERS[] = {5823, 5825, 5826, 5827, 5828, 5830};
  constexpr int PLAIN_SHADERS[] = {1011102, 1024945};
  int const type = shader.GetType();
  auto isAmong = [type](auto const& types) {
    return std::find(std::begin(types), std::end(types), type) != std::end(types);
  };
  // Within this range the list decides: 5823 needs volume data, 5824 does not.
  if (type >= FIRST_SIMPLE && type <= LAST_SIMPLE) return isAmong(POINT_SHADERS);
  if (type == NodeType::NoiseShader)
    return shader.GetDataInstance()->GetInt32(CinemaNoise::Space) != CinemaNoise::UvSpace;
  if (type == NodeType::FilterShader) {
    // A filter needs what the shaders it holds need, at any depth; if it holds none, it needs
    // nothing.
    for (BaseShader* const held : getHeldShaders(shader))
      if (requiresVolumeData(*held)) return true;
    return false;
  }
  // A type that is not known here counts as needing volume data.
  return !isAmong(PLAIN_SHADERS);
}

}
