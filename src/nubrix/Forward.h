/*
 * Declares types without defining them, so that a header can name them in pointers and references
 * without including their full headers, which keeps include cycles and rebuilds down. A source
 * that creates such an object, uses its members or deletes it must include the definition. Each
 * declaration has to stay in its definition's namespace, or it names another type.
 */
#pragma once

#include "cinema/Forward.h"

// The plug-in's classes, for headers that only point at them.
class BaseNubrixMaterial;
class BaseNubrixShader;
class CompositingTag;
class ObjectPool;
class RenderVP;
class WxFrameBuffer;
struct RayLight;
struct RayObject;

namespace Kestal::Nubrix {
class AbstractCinemaMap;
class AnimationPool;
class AuxiliaryCinemaMap;
class C4DNodeUuid;
class C4DShaderHolder;
class C4DSky;
class CameraHandler;
class ChangeTracker;
class FrameBufferHandler;
class FrameChannelCopier;
class GeometryMaterialAssignmentsConverter;
class IFrameBuffer;
class IGeometryGroup;
class IInstance;
class ILightShader;
class InstanceData;
class InteractiveHandler;
class IRenderingCore;
class IrLinkTranslator;
class IScene;
class ISettings;
class LightMixProperties;
class ManualRayLight;
class ManualRayObject;
class MaterialPool;
class NubrixPlugin;
class ObjectTexDataCache;
class ObjectTexDataResolver;
class RawMaterialData;
class RenderFrameData;
class RenderSession;
class RenderingThread;
class SharedMaterialTLS;
class SubmaterialList;
class SynchronizedSettings;
class ThreadDeleter;
class VirtualTexData;
namespace Multipass {
class NubrixMultipassHook;
}
namespace TeamRender {
class TeamRenderHandler;
}
}
