/*
 * Parses a test document from JSON text, evaluates it and builds the host's ray scene from it, so
 * that tests can set the host's records beside those the plug-in builds for the same objects.
 * Construction runs the passes before the scene is built; destruction releases the scene before
 * the document it was built from.
 */
#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"
#include "cinema/RayScene.h"
#include "cinema/RenderData.h"
#include "renderer/RenderFrameData.h"
#include "support/RunningHost.h"

// One frame of a document as the host hands it to a renderer.
struct Frame {
  explicit Frame(std::string const& objects, std::string const& more = "")
      : Frame(ParseDocument(
            (R"({ "cinema": 1, "settings": { "2101": 2 }, "objects": [)" + objects + "]" + more + "}").c_str())) {}
  // Takes ownership of the document, which the destructor frees, so callers must not use it after
  // the frame ends.
  explicit Frame(BaseDocument* made) : document(made) {
    if (!document) throw std::runtime_error("The document of this test cannot be read.");
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    scene.reset(RayScene::Build(document, document->GetActiveRenderData()->GetData(), 2));
    volumeData = scene->GetVolumeData(0);
    call.document = document;
    call.vd = volumeData;
  }
  ~Frame() {
    scene.reset();
    BaseList2D::Free(document);
  }
  BaseObject* find(char const* name) const {
    BaseObject* object = document->FindObject(name);
    if (!object) throw std::runtime_error(std::string("There is no object ") + name);
    return object;
  }
  // the host's own record of an object
  RayObject& getHostObject(char const* name) const {
    for (RayObject* object : scene->objects)
      if (object->link == find(name)) return *object;
    throw std::runtime_error(std::string("The host does not render ") + name);
  }
  Kestal::Nubrix::ManualRayObject build(char const* name) const {
    return Kestal::Nubrix::ManualRayObject(*volumeData, document, find(name), nullptr);
  }

  BaseDocument* document;
  std::unique_ptr<RayScene> scene;
  VolumeData* volumeData = nullptr;
  VideoPostStruct call;
};

// The name doubles as the id, which lets links refer to it. Text in more must begin with a comma.
inline std::string mesh(std::string const& name, std::string const& more = "") {
  return R"({ "type": 5100, "id": ")" + name + R"(", "name": ")" + name +
         R"(", "points": [[0,0,0],[0,100,0],[100,0,0],[100,100,30]], "polygons": [[0,1,2,2],[1,3,2,2]])" + more + "}";
}
