/*
 * Shows the nodes of one mode at a time in a panel, under a bar with a button for each mode and
 * one that leads back. Follow compares the document's selection with the one it saw last and
 * passes changes to Show, which puts the former place into a history, hands the nodes to the panel
 * and refreshes the bar; GoBack takes places out of that history again. Nodes are kept as links
 * and checked before use, since they can be deleted at any time. One manager serves all free
 * functions; it is made on demand while the interface runs, but FollowSelection and GetShownNodes
 * never make it.
 */
#include "cinema/src/gui/AttributeManager.h"

#include <QAbstractButton>
#include <QHBoxLayout>
#include <QPainter>
#include <QPointer>
#include <algorithm>
#include <array>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/src/gui/HostStyle.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/Panel.h"

namespace {

// Modes start at 1, so the arrays of ModeCount entries leave index 0 unused, and ModeNames has an
// empty text there.
enum Mode : Int32 { Objects = 1, Tags, Materials, Shaders, ModeCount };
constexpr char const* ModeNames[] = {"", "Object", "Tag", "Material", "Shader"};

using Nodes = std::vector<BaseLink>;

Nodes ToLinks(AtomArray const& atoms) {
  Nodes nodes;
  for (Int32 i = 0; i < atoms.GetCount(); ++i)
    if (atoms.At(i)) nodes.emplace_back().SetLink(atoms.At(i));
  return nodes;
}
// The order counts, too: the same nodes selected in another order are a change.
Bool IsSame(Nodes const& a, Nodes const& b) { return std::ranges::equal(a, b, &BaseLink::SameTarget); }
Bool IsAlive(BaseLink const& link) { return link.ForceGetLink(); }

// One of the modes in the bar, or the way back.
class BarButton : public QAbstractButton {
 public:
  // A button without text is the way back and gets an arrow instead.
  BarButton(QString const& text, std::function<void()> clicked) {
    setText(text);
    // A click must not take the keyboard focus away from a field in the panel.
    setFocusPolicy(Qt::NoFocus);
    // Makes Qt repaint when the pointer enters or leaves, which the bright color in paintEvent
    // depends on.
    setAttribute(Qt::WA_Hover);
    connect(this, &QAbstractButton::clicked, clicked);
  }
  QSize sizeHint() const override {
    int const width = text().isEmpty() ? 14 : fontMetrics().horizontalAdvance(text());
    return {width + Look::Scaled(14), Look::Scaled(Look::RowHeight + 2)};
  }
  bool isChosen = false;

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    QPalette::ColorGroup const group = isEnabled() ? QPalette::Normal : QPalette::Disabled;
    bool const isBright = isChosen || (underMouse() && isEnabled());
    QColor const color = palette().color(group, isBright ? QPalette::BrightText : QPalette::ButtonText);
    if (text().isEmpty()) return DrawArrow(painter, rect(), Qt::LeftArrow, color);
    painter.setPen(color);
    painter.drawText(rect(), Qt::AlignCenter, text());
    if (isChosen) painter.fillRect(0, height() - 2, width(), 2, palette().color(QPalette::Highlight));
  }
};

class Manager {
 public:
  Manager() : face(mPanel) {
    mWindow = new QWidget;
    auto* const column = new QVBoxLayout(mWindow);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    auto* const bar = new QHBoxLayout;
    bar->setContentsMargins(Look::Scaled(4), 0, Look::Scaled(4), 0);
    bar->setSpacing(0);
    column->addLayout(bar);
    bar->addWidget(mBack = new BarButton({}, [this] { GoBack(); }));
    for (Int32 mode = Objects; mode < ModeCount; ++mode)
      bar->addWidget(mButtons[mode] = new BarButton(ModeNames[mode], [this, mode] { SetMode(mode); }));
    bar->addStretch(1);
    column->addWidget(&mPanel.GetWidget(), 1);
    // Ends in ShowBar, so the buttons have to exist by now.
    Follow();
  }
  ~Manager() { delete mWindow; }

  void SetMode(Int32 mode) {
    // Returns to what was shown last in that mode; numbers outside the modes are ignored.
    if (mode >= Objects && mode < ModeCount) Show({mode, mChosen[mode]});
  }
  void Show(Int32 mode, AtomArray const& nodes) {
    // An unknown mode means the one on show.
    if (mode < Objects || mode >= ModeCount) mode = mShown.mode;
    mChosen[mode] = ToLinks(nodes);
    Show({mode, mChosen[mode]});
  }

  // The selection of the document, when the user has changed it.
  void Follow() {
    BaseDocument* const document = GetActiveDocument();
    // Has to come before the selection is read, so that nothing of the former document is left in
    // the lists or the history.
    if (mDocument.ForceGetLink() != document) {
      mDocument.SetLink(document);
      ForgetOthersThan(document);
    }
    // The last change shown wins, so objects go before tags and tags before materials. If a
    // material and an object were selected at once, the object is on show and the material is one
    // step back. Shaders are not followed; they come only through Show.
    for (Int32 const mode : {Materials, Tags, Objects}) {
      Nodes selected = document ? GetSelected(*document, mode) : Nodes();
      // Compared with what the document said last, not with what is on show: nodes that were set
      // from outside stay until the user really changes the selection.
      if (IsSame(selected, mSelected[mode])) continue;
      mSelected[mode] = mChosen[mode] = selected;
      // An emptied selection clears the panel only in its own mode. Deselecting a tag while
      // objects are on show leaves them there.
      if (!selected.empty() || mShown.mode == mode) Show({mode, std::move(selected)});
    }
    // Needed without a change, too, since nodes may have been deleted and their buttons have to go
    // gray.
    ShowBar();
  }

  Int32 GetMode() const { return mShown.mode; }
  AtomArray GetNodes() const { return mPanel.GetNodes(); }
  // Becomes null by itself if another window has taken the widget in and destroyed it; the delete
  // in the destructor then does nothing.
  QPointer<QWidget> mWindow;

 private:
  struct Place {
    Int32 mode = Objects;
    Nodes nodes;
  };

  static Nodes GetSelected(BaseDocument const& document, Int32 mode) {
    AtomArray nodes;
    if (mode == Objects) document.GetActiveObjects(nodes);
    if (mode == Tags && document.GetActiveTag()) nodes.Append(document.GetActiveTag());
    if (mode == Materials && document.GetActiveMaterial()) nodes.Append(document.GetActiveMaterial());
    return ToLinks(nodes);
  }

  // What is entered here belongs to the document that the user sees, not to one that lies behind it.
  void ForgetOthersThan(BaseDocument const* document) {
    auto const isForeign = [document](BaseLink const& link) {
      BaseList2D const* const node = link.ForceGetLink();
      // Dead links count as foreign. Nodes that are in no document are kept.
      return !node || (node->GetDocument() && node->GetDocument() != document);
    };
    for (Nodes& nodes : mChosen) std::erase_if(nodes, isForeign);
    // One foreign node is enough to drop a whole place, while the lists in mChosen lose only the
    // foreign nodes.
    std::erase_if(mFormer, [&](Place const& place) { return std::ranges::any_of(place.nodes, isForeign); });
    // Not remembered, or the foreign nodes would be back in the history that was just cleared of
    // them.
    if (std::ranges::any_of(mShown.nodes, isForeign)) Show({mShown.mode, mChosen[mShown.mode]}, false);
  }

  void Show(Place place, Bool remembers = true) {
    constexpr std::size_t MostPlaces = 50;
    // An empty place, or the same nodes again, leaves no entry, so repeated calls do not fill the
    // history. Beyond 50 the oldest place goes.
    if (remembers && !mShown.nodes.empty() && !IsSame(place.nodes, mShown.nodes)) mFormer.push_back(mShown);
    if (mFormer.size() > MostPlaces) mFormer.erase(mFormer.begin());
    mShown = std::move(place);
    AtomArray nodes;
    for (BaseLink const& link : mShown.nodes) nodes.Append(link.ForceGetLink());
    mPanel.SetNodes(nodes);
    ShowBar();
  }

  void GoBack() {
    // Skips places whose nodes have all been deleted; of the others the living nodes are shown.
    while (!mFormer.empty()) {
      Place place = std::move(mFormer.back());
      mFormer.pop_back();
      std::erase_if(place.nodes, std::not_fn(IsAlive));
      if (place.nodes.empty()) continue;
      // Keeps the mode's button in step: it would otherwise lead to a later choice than the one on
      // show.
      mChosen[place.mode] = place.nodes;
      // Remembering here would put the place just left on top of the history, and going back twice
      // would only swap the two.
      return Show(std::move(place), false);
    }
  }

  void ShowBar() {
    // Enabled exactly when GoBack would find a place with a living node.
    mBack->setEnabled(
        std::ranges::any_of(mFormer, [](Place const& place) { return std::ranges::any_of(place.nodes, IsAlive); }));
    for (Int32 mode = Objects; mode < ModeCount; ++mode) {
      mButtons[mode]->isChosen = mode == mShown.mode;
      mButtons[mode]->setEnabled(std::ranges::any_of(mChosen[mode], IsAlive));
      mButtons[mode]->update();
    }
  }

  // Must be declared before face, which is constructed from it.
  Panel mPanel;
  BarButton* mBack;
  std::array<BarButton*, ModeCount> mButtons{};
  std::array<Nodes, ModeCount> mSelected, mChosen;  // in the document; shown last in each mode
  BaseLink mDocument;
  Place mShown;
  std::vector<Place> mFormer;

 public:
  AttributePanel face;
};

std::unique_ptr<Manager> gManager;

// Null while there is no interface, unless the manager was made before.
Manager* GetManager() {
  if (!gManager && IsInterfaceRunning()) gManager = std::make_unique<Manager>();
  return gManager.get();
}

}

// Call it only while the interface runs, since there is no widget to refer to otherwise.
QWidget& GetAttributeManagerWidget() { return *GetManager()->mWindow; }
void EndAttributeManager() { gManager = nullptr; }
AtomArray GetShownNodes() { return gManager ? gManager->GetNodes() : AtomArray(); }
void FollowSelection() {
  if (gManager) gManager->Follow();
}

AttributePanel* GetAttributeManager() {
  Manager* const manager = GetManager();
  return manager ? &manager->face : nullptr;
}

void ActiveObjectManager_SetMode(Int32 mode, Bool open) {
  Manager* const manager = GetManager();
  if (!manager) return;
  manager->SetMode(mode);
  constexpr int Width = 500, Height = 700;
  // Opened only as a window of its own. Once another window has taken the widget in, showing it is
  // up to that one.
  if (open && !manager->mWindow->isVisible() && manager->mWindow->isWindow())
    ShowWindow(*manager->mWindow, "Attributes", Look::Scaled(Width), Look::Scaled(Height));
}

void ActiveObjectManager_SetObject(Int32 mode, BaseList2D* node, Int32 flags, DescID const& page) {
  AtomArray nodes;
  if (node) nodes.Append(node);
  ActiveObjectManager_SetObjects(mode, nodes, flags);
  // Comes after the nodes are set, as the page is one of theirs. An empty id reveals nothing.
  if (page.GetDepth() > 0 && GetManager()) GetManager()->face.Reveal(page);
}
void ActiveObjectManager_SetObjects(Int32 mode, AtomArray const& nodes, Int32) {
  if (Manager* const manager = GetManager()) manager->Show(mode, nodes);
}
Int32 GetActiveManagerMode() {
  Manager const* const manager = GetManager();
  // 0 is none of the modes, which start at 1.
  return manager ? manager->GetMode() : 0;
}
