// Views: what is drawn in them, and what the user does there.
#include <array>
#include <fstream>
#include <functional>
#include <numbers>
#include <sstream>

#include "cinema/AtomArray.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/DocumentFile.h"
#include "cinema/GuiColors.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/MaterialData.h"
#include "cinema/MaterialPreview.h"
#include "cinema/MessageData.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/PickSession.h"
#include "cinema/Registration.h"
#include "cinema/SceneHookData.h"
#include "cinema/VolumeData.h"
#include "support/RunningHost.h"

namespace {
// The document text in SetUp repeats 900101, 1000 and 1001 as plain numbers, so a change here has
// to be made there too.
constexpr Int32 DialType = 900101, HookType = 900102, ListenerType = 900103, StripesType = 900104;
constexpr Int32 Radius = 1000, Angle = 1001;

// A circle with two handles: its radius along x, and a mark on it.
class Dial : public ObjectData {
 public:
  // Passes other than the object pass go to the base class. The pen shows the state: white when
  // selected, else green under the mouse, else red.
  Int32 Draw(BaseObject* op, Int32 pass, BaseDraw* view, BaseDrawHelp* help) override {
    if (pass != DrawPass::Object) return ObjectData::Draw(op, pass, view, help);
    Float const radius = op->GetDataInstance()->GetFloat(Radius);
    view->UseMatrix(help->GlobalMatrix());
    view->UsePen(help->IsSelected() ? Vector(1, 1, 1) : help->IsHovered() ? Vector(0, 1, 0) : Vector(1, 0, 0));
    view->DrawCircle(MatrixScale({radius, radius, radius}));
    return 1;
  }
  Int32 GetHandleCount(BaseObject*) override { return 2; }
  // Places are in the object's own space. With radius 100 and angle pi / 2, handle 0 stands at
  // (100, 0, 0) and handle 1 at (0, 100, 0). The direction of handle 1 is the normal of the
  // circle's plane.
  void GetHandle(BaseObject* op, Int32 id, HandleInfo& info) override {
    Float const radius = op->GetDataInstance()->GetFloat(Radius), angle = op->GetDataInstance()->GetFloat(Angle);
    if (id == 0)
      info = {.position = {radius, 0, 0}, .direction = {1, 0, 0}};
    else
      info = {.position = {radius * std::cos(angle), radius * std::sin(angle), 0},
              .direction = {0, 0, 1},
              .radius = radius,
              .type = 1};
  }
  // Undoes GetHandle: handle 0 gives its x as the radius, handle 1 its angle around the centre.
  // atan2 ignores the distance, so (50, 50, 0) and (100, 100, 0) both give pi / 4 and the mark
  // stays on the circle.
  void SetHandle(BaseObject* op, Int32 id, Vector const& p, HandleInfo const&) override {
    op->SetParameter(id == 0 ? Radius : Angle, id == 0 ? p.x : std::atan2(p.y, p.x));
  }
};

// Half red, half green; as a metal it has no colour, and its preview is blue.
class Stripes : public MaterialData {
 public:
  static constexpr Int32 IsMetal = 1;
  Bool InitGLImage(BaseMaterial* material, BaseDocument*, BaseThread*, BaseBitmap* bitmap, Int32, Bool) override {
    constexpr std::array<Float32, 4> Red{1, 1, 0, 0}, Green{1, 0, 1, 0}, Black{1, 0, 0, 0};  // alpha comes first
    std::vector row(std::size_t(bitmap->GetWidth()), Green);
    std::fill_n(row.begin(), row.size() / 2, Red);
    if (material->GetDataInstance()->GetBool(IsMetal)) std::ranges::fill(row, Black);
    for (Int32 y = 0; y < bitmap->GetHeight(); ++y)
      bitmap->WriteRow(0, y, bitmap->GetWidth(), row.data(), sizeof Red, ColourMode::RgbaFloat);
    return true;
  }
  // The picture above contains no blue, so blue in the view tells that the preview was used.
  void CalcSurface(BaseMaterial*, VolumeData* point) override { point->colour = {0, 0, 1}; }
};

// Shows a red and green picture in the upper left corner, and notes how it is evaluated.
struct Seen {
  std::vector<Int32> flags, messages;
};
class Hook : public SceneHookData {
 public:
  explicit Hook(Seen& seen) : mSeen(seen) {}
  EXECUTIONRESULT Execute(BaseList2D*, BaseDocument*, BaseThread*, Int32, EXECUTIONFLAGS flags) override {
    mSeen.flags.push_back(Int32(flags));
    return EXECUTIONRESULT::Ok;
  }
  Bool Draw(BaseList2D*, BaseDocument*, BaseDraw* view, BaseDrawHelp*, BaseThread*, Int32) override {
    // The picture is freed when Draw returns, so the view must not need it afterwards.
    std::unique_ptr<BaseBitmap> const picture(BaseBitmap::Alloc());
    picture->Init(2, 1);
    picture->SetPixel(0, 0, 255, 0, 0);
    picture->SetPixel(1, 0, 0, 255, 0);
    // Covers 20 x 10 pixels: the red texel reaches from x = 0 to 10 and the green one from 10 to
    // 20, so the tests look at 5 and 15, the middle of each half.
    Vector const corners[] = {{}, {20, 0, 0}, {20, 10, 0}, {0, 10, 0}};
    Vector const uvs[] = {{}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    view->DrawTexture(picture.get(), corners, nullptr, nullptr, uvs, 4, 10, 2097200);
    return true;
  }

 private:
  Seen& mSeen;
};
class Listener : public MessageData {
 public:
  explicit Listener(Seen& seen) : mSeen(seen) {}
  Bool CoreMessage(Int32 id, BaseContainer const&) override {
    if (id != 0) mSeen.messages.push_back(id);
    return true;
  }

 private:
  Seen& mSeen;
};
// Global because the allocators registered below capture nothing. It outlives the tests, so it has
// to be emptied before a part that is measured.
Seen gSeen;

class Views : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    gSeen = {};
    ASSERT_TRUE(RegisterObjectPlugin(
        DialType, "Dial", 0, [] { return static_cast<NodeData*>(new Dial); }, {}, nullptr, 0));
    ASSERT_TRUE(RegisterSceneHookPlugin(
        HookType, "Hook", 0, [] { return static_cast<NodeData*>(new Hook(gSeen)); }, 1000, 0));
    ASSERT_TRUE(RegisterMessagePlugin(ListenerType, "Listener", 0, new Listener(gSeen)));
    ASSERT_TRUE(RegisterMaterialPlugin(
        StripesType, "Stripes", 0, [] { return new Stripes; }, "", 0));

    // In the plane z = 0 a unit is a pixel; the origin stands at 400, 300.
    String error;
    // The camera stands 400 before z = 0 with an angle of 90 degrees, so half the width, 400
    // pixels, shows 400 * tan(45 degrees) = 400 units. The odd halves in the dial's position put
    // its circle in the middle of pixels: its left side is at 400 + 50.5 - 100 = 350.5, which is
    // pixel 350.
    document = ParseDocument(R"({ "cinema": 1,
        "objects": [ { "id": "cam", "type": 5103, "name": "Camera", "pos": [0, 0, -400], "params": { "1008": 1.5707963267948966 } },
                     { "type": 900101, "name": "Dial", "pos": [50.5, -0.5, 0], "params": { "1000": 100.0, "1001": 1.5707963267948966 } },
                     { "type": 5159, "name": "Near", "pos": [-200, 0, 0], "params": { "1100": [100.0, 100.0, 100.0] } },
                     { "type": 5159, "name": "Far", "pos": [-300, 0, 200], "params": { "1100": [200.0, 200.0, 200.0] } } ],
        "render": [ { "params": { "5008": 800, "5009": 600 } } ], "camera": "cam" })",
                             &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    InsertDocument(document);
    SetActiveDocument(document);
    view = document->GetActiveView();
    dial = document->FindObject("Dial");
    UpdateDocument(document);
    // Lets the events of loading arrive now, so that the clearing after it leaves the tests with
    // empty lists.
    host->Pump();
    gSeen = {};
  }

  // The whole document as bytes, for comparing the state before an action with that after its
  // undo. The file is overwritten at each call.
  std::string saved() const {
    std::string const file = folder / "document";
    EXPECT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, DocumentFormat::Binary));
    return (std::ostringstream() << std::ifstream(file).rdbuf()).str();
  }
  // Turns 0 to 255 into 0 to 1, so full red is (1, 0, 0); y counts down from the top.
  static Vector pixel(BaseDraw& view, Int32 x, Int32 y) {
    Int32 r, g, b;
    view.GetImage()->GetPixel(x, y, r, g, b);
    return Vector(r, g, b) / 255;
  }

  // With a new material, below those that it wears already.
  BaseMaterial* cover(BaseObject& object, Int32 type = NodeType::StandardMaterial) const {
    BaseMaterial* const material = BaseMaterial::Alloc(type);
    document->InsertMaterial(material);
    static_cast<TextureTag*>(object.MakeTag(NodeType::TextureTag))->SetMaterial(material);
    return material;
  }

  HostScript& script = HostScript::Get();
  BaseDocument* document = nullptr;
  BaseDraw* view = nullptr;
  BaseObject* dial = nullptr;
};

constexpr Int32 Transparency = 2003;
// A drag or camera move evaluates the document once per step with its flag and once with 0 at the
// end. The messages are one Moved per step, then Drawn and Changed.
constexpr Int32 DragFlag = 0x20, MoveFlag = 0x40, Moved = FourCC("edmv"), Drawn = FourCC("drcl"), Changed = 604;
}

TEST_F(Views, ShowWhatObjectsAndHooksDraw) {
  // Unselected: a red circle, no handles.
  EXPECT_EQ(pixel(*view, 350, 300), Vector(1, 0, 0));
  EXPECT_EQ(pixel(*view, 5, 5), Vector(1, 0, 0));
  EXPECT_EQ(pixel(*view, 15, 5), Vector(0, 1, 0)) << "the right half of the texture";
  // The cube's front is at z = -50, which is 350 from the camera: 400 - 250 * 400 / 350 = 114.3.
  EXPECT_NE(pixel(*view, 114, 300), pixel(*view, 300, 300)) << "the near cube's left edge";

  // On a fine screen the same, twice as large.
  view->SetPixelRatio(2);
  // The circle's left side is at 2 * 350.5 = 701, the border between these two pixels, so the line
  // covers both.
  for (Int32 const x : {700, 701}) EXPECT_GT(pixel(*view, x, 600).x, 0.95) << x;
  EXPECT_EQ(pixel(*view, 38, 18), Vector(0, 1, 0)) << "the right half of the texture";
  EXPECT_NE(pixel(*view, 228, 600), pixel(*view, 600, 600)) << "the near cube's left edge";
  view->SetPixelRatio(1);

  document->SetSelection(dial, 0);
  script.Hover(view, 455, 203);
  host->Pump();
  EXPECT_EQ(view->HotHandle(dial), 1);
  EXPECT_EQ(pixel(*view, 550, 300), GetViewColor(ViewColor::Handle));
  EXPECT_EQ(pixel(*view, 450, 200), GetViewColor(ViewColor::HighlightedHandle));
  script.Hover(view, 700, 500);
  EXPECT_EQ(view->HotHandle(dial), -1);
}

TEST_F(Views, DraggedHandlesFollowTheMouseAndOneUndoBringsAllBack) {
  EXPECT_FALSE(script.DragHandle(dial, 0, {{10, 0}})) << "nobody sees the handles of what is not selected";
  document->SetSelection(dial, 0);
  std::string const before = saved();
  // Handle -1 drags the object itself; the last three members are the values expected after the
  // drag.
  struct Case {
    Int32 handle;
    std::vector<MouseStep> steps;
    Float radius, angle, x;
  };
  Float const quarter = std::numbers::pi / 2;
  // Steps add up. Handle 0: 100 + 10 + 30 - 5 = 135. Handle 1 goes from (0, 100) right by 20 + 80
  // and down by 50 + 50 to (100, 0), which is angle 0. The object: 50.5 + 20 + 20 = 90.5.
  for (Case const& drag :
       {Case{0, {{10, 0}, {30, 0}, {-5, 0}}, 135, quarter, 50.5}, Case{1, {{20, 50}, {80, 50}}, 100, 0, 50.5},
        Case{-1, {{20, 0}, {20, 0}}, 100, quarter, 90.5}}) {
    gSeen = {};
    Int32 posted = 0;
    // Posted beforehand, because DragHandle returns only when the drag is over. The second task is
    // posted by the first and counts only if it runs before the last step has been announced, so a
    // total of 2 needs both to run in between.
    PostToMainThread([&] {
      ++posted;
      PostToMainThread([&] { posted += gSeen.messages.size() < drag.steps.size(); });
    });
    ASSERT_TRUE(script.DragHandle(dial, drag.handle, drag.steps)) << drag.handle;
    EXPECT_NEAR(dial->GetDataInstance()->GetFloat(Radius), drag.radius, 1e-6) << drag.handle;
    EXPECT_NEAR(dial->GetDataInstance()->GetFloat(Angle), drag.angle, 1e-6) << drag.handle;
    EXPECT_NEAR(dial->GetMg().offset.x, drag.x, 1e-6) << drag.handle;
    EXPECT_EQ(posted, 2) << "tasks run between the steps";

    std::vector<Int32> flags(drag.steps.size(), DragFlag), messages(drag.steps.size(), Moved);
    flags.push_back(0);
    messages.insert(messages.end(), {Drawn, Changed});
    EXPECT_EQ(gSeen.flags, flags);
    EXPECT_EQ(gSeen.messages, messages);
    // One undo takes back the whole drag, however many steps it had, and gives the next case the
    // same start.
    ASSERT_TRUE(document->Undo());
    EXPECT_EQ(saved(), before) << drag.handle;
  }
}

TEST_F(Views, AHandleOnACircleStaysUnderTheMouseInAStretchedGroup) {
  BaseObject* const group = BaseObject::Alloc(Onull);
  document->InsertObject(group, nullptr, nullptr);
  // Stretched along y and then turned, the circle looks like an ellipse, so the angle of the mark
  // is no longer the angle seen on the screen.
  group->SetRelScale({1, 3, 1});
  dial->Remove();
  dial->InsertUnder(group);
  dial->SetRelRot({0, 0.7, 0});
  document->SetSelection(dial, 0);
  auto const getPlace = [&](Float radius) {  // of the mark on its way out, in the view
    Float const angle = dial->GetDataInstance()->GetFloat(Angle);
    Vector const place =
        view->WorldToScreen(dial->GetMg() * Vector(radius * std::cos(angle), radius * std::sin(angle), 0));
    return Vector(place.x, place.y, 0);
  };
  // Read before the drag, which changes the angle that getPlace uses. Radius 0 gives the centre.
  Vector const center = getPlace(0), mouse = getPlace(100) + Vector(60, 40, 0);
  ASSERT_TRUE(script.DragHandle(dial, 1, {{60, 40}}));
  // The mouse may leave the circle while the mark stays on it, so directions from the centre are
  // compared and not places.
  EXPECT_LT(((getPlace(100) - center).GetNormalized() - (mouse - center).GetNormalized()).GetLength(), 1e-6);
}

TEST_F(Views, TheCameraMovesStepByStepAndComesBack) {
  Matrix target = HPBToMatrix({0.5, -0.25, 0});
  target.offset = {100, 200, -300};
  for (Bool usesEditorCamera : {false, true}) {
    // Without a camera object the view uses its editor camera. The state is saved after this
    // switch, so the undo need not revert it.
    if (usesEditorCamera) view->UseCamera(nullptr);
    BaseObject* const camera = usesEditorCamera ? view->GetEditorCamera() : document->FindObject("Camera");
    std::string const before = saved();
    gSeen = {};
    ASSERT_TRUE(script.MoveCamera(view, target, 4));
    EXPECT_NEAR((camera->GetMg().offset - target.offset).GetLength(), 0, 1e-9);
    EXPECT_NEAR((camera->GetMg().zAxis - target.zAxis).GetLength(), 0, 1e-9);
    EXPECT_EQ(gSeen.flags, (std::vector<Int32>{MoveFlag, MoveFlag, MoveFlag, MoveFlag, 0}));
    EXPECT_EQ(gSeen.messages, (std::vector<Int32>{Moved, Moved, Moved, Moved, Drawn, Changed}));
    ASSERT_TRUE(document->Undo());
    EXPECT_EQ(saved(), before);
  }
}

TEST_F(Views, ADragEndsWhenItsObjectOrDocumentGoes) {
  document->SetSelection(dial, 0);
  // Runs between two steps and so takes the object away in the middle of the drag. The document
  // goes in the second half, since the first still needs it.
  PostToMainThread([&] { BaseList2D::Free(dial); });
  EXPECT_FALSE(script.DragHandle(dial, 0, {{10, 0}, {10, 0}}));
  PostToMainThread([&] { KillDocument(document); });
  EXPECT_FALSE(script.MoveCamera(view, {}, 3));
}

TEST_F(Views, ClicksFindTheFrontMostObject) {
  struct Case {
    Int32 x, y;
    std::vector<char const*> hits;
  };
  // Hits are listed from the front. The near cube covers x from 114 to 229 and the far one from 80
  // to 240, so 95 meets only the far one. The point 450, 203 is 3 pixels off the circle's line,
  // within the 5 given; the circle's middle is empty, as only the outline is drawn.
  for (Case const& click :
       {Case{200, 300, {"Near", "Far"}}, Case{95, 300, {"Far"}}, Case{450, 203, {"Dial"}}, Case{450, 300, {}}}) {
    AtomArray hits;
    EXPECT_EQ(ViewportSelect::PickObject(view, document, click.x, click.y, 5, 0, hits), !click.hits.empty());
    ASSERT_EQ(hits.GetCount(), Int32(click.hits.size())) << click.x;
    for (Int32 i = 0; i < hits.GetCount(); ++i)
      EXPECT_EQ(static_cast<BaseObject*>(hits.At(i))->GetName(), click.hits[i]) << click.x;
  }

  script.Click(view, 200, 300);
  EXPECT_EQ(document->GetActiveObject(), document->FindObject("Near"));
  document->FindObject("Near")->SetEditorMode(1);
  script.Click(view, 200, 300);
  EXPECT_EQ(document->GetActiveObject(), document->FindObject("Far"));

  // Objects are found where they stand now, also when only their points moved.
  BaseObject* const near = document->FindObject("Near");
  near->SetEditorMode(0);
  near->SetParameter(1100, Vector(20, 20, 20));
  UpdateDocument(document);
  // 160 lay on the old cube but is left of the new one, which begins at 400 - 210 * 400 / 390 =
  // 184.6. With the old points the near cube would be selected.
  script.Click(view, 160, 300);
  EXPECT_EQ(document->GetActiveObject(), document->FindObject("Far"));
  near->SetEditorMode(1);

  // A pick session takes the click; the selection stays.
  AtomArray picked;
  // The click fills picked through this pointer, so both locals have to live until it is done.
  PickSessionDataStruct session{&picked, nullptr, nullptr, false};
  document->StartPickSession(&session);
  script.Click(view, 450, 203);
  EXPECT_EQ(picked.At(0), dial);
  EXPECT_EQ(document->GetActiveObject(), document->FindObject("Far"));
}

TEST_F(Views, ADisplayTagShowsLinesAndWhatIsInside) {
  BaseObject *const near = document->FindObject("Near"), *const far = document->FindObject("Far");
  // The far cube now reaches from z = -100 to 100 and encloses the near one, so without the tag it
  // takes the click.
  far->SetAbsPos({-200, 0, 0});  // around the near one
  UpdateDocument(document);
  script.Click(view, 200, 300);
  ASSERT_EQ(document->GetActiveObject(), far);
  // Deselected, so that the next click has to set the active object itself.
  document->SetSelection(nullptr, 0);

  BaseTag* const tag = far->MakeTag(NodeType::DisplayTag);
  tag->SetParameter(1007, true);
  tag->SetParameter(1000, 6);
  ObjectColorProperties const red{1, {1, 0, 0}, false}, green{1, {0, 1, 0}, false};
  near->SetColorProperties(&red);
  far->SetColorProperties(&green);
  UpdateDocument(document);
  view->Redraw();
  Vector const inside = pixel(*view, 200, 300);
  // Shading changes the brightness, so colours are told apart by the ratio of their parts.
  EXPECT_GT(inside.x, 2 * inside.y) << "the red cube";
  script.Click(view, 200, 300);
  EXPECT_EQ(document->GetActiveObject(), near);
  // The edge is at x = -100 on the front at z = -100, 300 from the camera: 400 - 100 * 400 / 300 =
  // 266.7. The near cube ends at 229 and does not reach this pixel.
  constexpr Int32 edge = 266;  // the right one in front
  Vector const line = pixel(*view, edge, 250);
  EXPECT_GT(line.y, 2 * line.x);
  script.Click(view, edge, 250);
  EXPECT_EQ(document->GetActiveObject(), far);
}

TEST_F(Views, GlassShowsWhatLiesBehindIt) {
  BaseObject* const far = document->FindObject("Far");
  // Straight behind the near cube, where it covers x from 160 to 320 and so the pixel at 200.
  far->SetAbsPos({-200, 0, 200});
  ObjectColorProperties const red{1, {1, 0, 0}, false};
  far->SetColorProperties(&red);
  BaseMaterial* const glass = cover(*document->FindObject("Near"));
  auto const isRed = [&] {
    UpdateDocument(document);
    view->Redraw();
    Vector const seen = pixel(*view, 200, 300);
    return seen.x > 1.2 * seen.y;
  };
  EXPECT_FALSE(isRed());
  glass->SetParameter(Transparency, true);
  EXPECT_TRUE(isRed());
  constexpr Int32 Color = 2100;
  cover(*document->FindObject("Near"))->SetParameter(Color, Vector(0, 1, 0));
  EXPECT_TRUE(isRed()) << "the material below the glass is not seen";
}

TEST_F(Views, AMetalThatGetsAColorLosesItsReflections) {
  BaseMaterial* const material = cover(*document->FindObject("Near"), StripesType);
  auto const getBlue = [&](Bool isMetal) {
    material->SetParameter(Stripes::IsMetal, isMetal);
    for (Int32 i = 0; i < 3; ++i) {  // the first look asks for the colour, the next one for the preview
      UpdateDocument(document);
      view->Redraw();
      view->GetImage();
      EXPECT_TRUE(WaitForPreviews(60000));
    }
    // Draws once more, so that the pixel shows what the last wait has finished.
    view->Redraw();
    return pixel(*view, 200, 300).z;
  };
  // As a metal the picture is black, so the blue has to come from the preview.
  EXPECT_GT(getBlue(true), 0.5);
  // The red and green picture has no blue; a reflection left from before would show here.
  EXPECT_LT(getBlue(false), 0.1);
}

TEST_F(Views, TexturesLieOnFloorsAsOnNewPlanes) {
  for (char const* const name : {"Near", "Far", "Dial"}) document->FindObject(name)->SetEditorMode(1);
  BaseObject* const camera = document->FindObject("Camera");
  camera->SetAbsPos({0, 300, -200});
  camera->SetRelRot({0.2, -1, 0});
  std::vector<Vector> seen[2];
  for (Int32 const type : {NodeType::Plane, NodeType::Floor}) {
    BaseObject* const ground = BaseObject::Alloc(type);
    document->InsertObject(ground, nullptr, nullptr);
    // Asks for the picture now, so that the wait below covers it and the first drawing can show
    // it.
    cover(*ground, StripesType)->GetViewTexture();
    constexpr Int32 Projection = 1004, Uvw = 6;
    ground->GetTag(NodeType::TextureTag)->SetParameter(Projection, Uvw);
    ASSERT_TRUE(WaitForPreviews(60000));
    UpdateDocument(document);
    view->Redraw();
    for (Int32 x = 250; x <= 550; x += 50) seen[type == NodeType::Floor].push_back(pixel(*view, x, 300));
    ground->SetEditorMode(1);
  }
  for (std::size_t i = 0; i < seen[0].size(); ++i)
    EXPECT_LT((seen[0][i] - seen[1][i]).GetLength(), 0.02) << "place " << i;
  // Two blank grounds would be equal too; red at the left end and green at the right prove that
  // the texture is seen.
  EXPECT_GT(seen[1].front().x, 2 * seen[1].front().y);
  EXPECT_GT(seen[1].back().y, 2 * seen[1].back().x);
}

// What did not change is not drawn again, and nobody may see that.
TEST_F(Views, ShowAfterEveryEditWhatAFreshPictureShows) {
  BaseObject *const near = document->FindObject("Near"), *const far = document->FindObject("Far");
  BaseObject* const light = BaseObject::Alloc(Olight);
  light->SetAbsPos({0, 300, -400});
  light->SetEditorMode(1);
  document->InsertObject(light, nullptr, nullptr);
  BaseObject* const ball = BaseObject::Alloc(Osphere);  // its polygons come before those of the cubes
  ball->SetAbsPos({80, 120, 0});
  document->InsertObject(ball, nullptr, nullptr);
  constexpr Int32 SphereType = 1112, Hemisphere = 5;
  UpdateDocument(document);
  view->Redraw();
  // Holds 800 x 600 pixels of 4 values, so row y starts at y * 3200. The view has to have this
  // size whenever it is read.
  auto const read = [&] {
    std::vector<Float32> pixels(800 * 600 * 4);
    for (Int32 y = 0; y < 600; ++y) view->GetImage()->ReadRow(0, y, 800, &pixels[y * 800 * 4]);
    return pixels;
  };
  auto const move = [](BaseObject* object, Vector const& way) { object->SetAbsPos(object->GetAbsPos() + way); };
  ObjectColorProperties const red{1, {1, 0, 0}, false};
  // The edits build on one another, so their order matters: the light is hidden until one of them
  // shows it, and the camera goes 350 ahead and later the same way back.
  std::function<void()> const edits[] = {
      [&] { move(near, {30, 10, -20}); },
      [&] { move(near, {200, 0, 0}); },
      [&] { move(far, {0, -30, 10}); },
      [&] { near->SetRelRot({0.4, 0.2, 0}); },
      [&] { move(ball, {-20, 0, 0}); },
      [&] { ball->SetParameter(SphereType, Hemisphere); },
      [&] { far->SetColorProperties(&red); },
      [&] { near->SetParameter(1100, Vector(150, 60, 60)); },
      [&] { document->SetSelection(far, 0); },
      [&] { light->SetEditorMode(0); },
      [&] { move(near, {-150, 0, 0}); },
      [&] { move(document->FindObject("Camera"), {0, 0, 350}); },  // into the cubes
      [&] { move(far, {5, 0, 0}); },
      [&] { far->SetParameter(1100, Vector(150, 60, 60)); },
      [&] { move(document->FindObject("Camera"), {0, 0, -350}); },
      [&] { near->SetMl(far->GetMl()); },  // of two in one place always the same is seen
      [&] { cover(*near)->SetParameter(Transparency, true); },
      [&] { move(far, {5, 10, 0}); },
      [&] { move(far, {5, 10, 0}); },
      [&] { near->SetEditorMode(1); },
  };
  std::vector<Float32> former = read();
  for (auto const& edit : edits) {
    edit();
    UpdateDocument(document);
    view->Redraw();
    std::vector<Float32> const shown = read();
    // An edit without a visible effect would let the comparison below pass without proving
    // anything.
    EXPECT_NE(shown, former) << "edit " << &edit - edits;
    // Drawing once at another size makes the view give up what it kept, so the second picture is
    // drawn from nothing.
    view->Resize(100, 100);
    view->Redraw();
    view->GetImage();
    view->Resize(800, 600);
    view->Redraw();
    EXPECT_EQ(shown, read()) << "edit " << &edit - edits;
    former = shown;
  }
}

TEST_F(Views, HandOnTheirRolesWhenTheyClose) {
  BaseDraw* const second = document->AddView(300, 200);
  // The second view takes both roles, so that closing it has two to hand on.
  second->Activate();
  second->UseForRendering();
  BaseDocument* copy = document->GetClone(COPYFLAGS::Document);
  // The roles in a copy belong to the copy's own views; index 1 is the view added second.
  EXPECT_EQ(copy->GetActiveView(), copy->GetView(1));
  EXPECT_EQ(copy->GetRenderBaseDraw(), copy->GetView(1));
  Int32 right, bottom;
  copy->GetView(1)->GetFrameScreen(nullptr, nullptr, &right, &bottom);
  // The right border is the last pixel inside: a width of 300 gives 299.
  EXPECT_EQ(right, 299);
  BaseList2D::Free(copy);

  second->CloseView();
  EXPECT_FALSE(second->IsOpenView(document));
  EXPECT_EQ(document->GetActiveView(), view);
  EXPECT_EQ(document->GetRenderBaseDraw(), view);
  view->CloseView();
  EXPECT_EQ(document->GetRenderBaseDraw(), view) << "every document can be rendered";
  EXPECT_FALSE(script.MoveCamera(view, {}, 1)) << "nobody sees it";
}

TEST_F(Views, APictureMayShowMoreThanTheCameraSpans) {
  // 400 x 300 of 600 x 300 pixels: the angle of 90 degrees spans 400 of them.
  view->SetRenderSafeFrame(400, 300);
  // The point lies 45 degrees to the right, at the edge of the span, and 400 deep. The span of 400
  // is centred in the 600 pixels: 300 + 200 = 500.
  view->SetRenderFrame(600, 300);
  EXPECT_NEAR((view->WorldToScreen({400, 0, 0}) - Vector(500, 150, 400)).GetLength(), 0, 1e-6);
  // With 0, 0 the window counts again: 400 + 400 = 800.
  view->SetRenderFrame(0, 0);
  EXPECT_NEAR((view->WorldToScreen({400, 0, 0}) - Vector(800, 300, 400)).GetLength(), 0, 1e-6);
  // No safe frame is set this time, so the angle spans all 600 pixels: 300 + 300 = 600.
  view->SetRenderFrame(600, 300);
  EXPECT_NEAR((view->WorldToScreen({400, 0, 0}) - Vector(600, 150, 400)).GetLength(), 0, 1e-6)
      << "it holds for one render";
}
