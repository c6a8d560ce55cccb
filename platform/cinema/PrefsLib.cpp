// The window with the preferences: pages on the left, the parameters of one on the right.
#include "cinema/PrefsLib.h"

#include <QHBoxLayout>
#include <QListWidget>
#include <QPointer>
#include <algorithm>
#include <memory>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BasePlugin.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/PrefsPage.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/Panel.h"
#include "cinema/src/gui/Preferences.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// The record belongs to the plug-in table; a row only points to it.
struct PageRow {
  PrefsPage const* page;
  String name;
  Int32 level;
};

// Pages below their parents, in the order of their positions.
void AddPages(Int32 parent, Int32 level, std::vector<PageRow>& rows) {
  // Siblings are gathered and sorted by themselves, and each is followed at once by its own
  // subtree. If A has the children B and C, and D stands beside A, the rows are A, B, C, D with
  // levels 0, 1, 1, 0.
  std::vector<PageRow> children;
  for (BasePlugin* const plugin : PluginTable::OfType(PluginType::PrefsPage)) {
    auto const* const page = static_cast<PrefsPage const*>(plugin->GetPluginStructure());
    // A parent of the host's own, which has no page here, is none.
    Bool const isBelow = page->parent == parent || (!parent && !FindPlugin(page->parent, PluginType::PrefsPage));
    if (isBelow && page->id != parent) children.push_back({page, plugin->GetName(), level});
  }
  // Stable, so pages with equal positions keep the order in which the table lists them.
  std::ranges::stable_sort(children, {}, [](PageRow const& row) { return row.page->position; });
  for (PageRow const& row : children) {
    rows.push_back(row);
    AddPages(row.page->id, level + 1, rows);
  }
}

class Preferences {
 public:
  Preferences() : face(mPanel) {
    window = new QWidget;
    auto* const row = new QHBoxLayout(window);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    row->addWidget(mList = new QListWidget);
    mList->setFixedWidth(Look::Scaled(Look::LabelWidth));
    mList->setFrameShape(QFrame::NoFrame);
    mPanel.HaveHead(false);
    row->addWidget(&mPanel.GetWidget(), 1);
    AddPages(0, 0, mRows);
    // Items follow the order of mRows, so a row number of the list is also an index into mRows;
    // Show, ShowPage and GetPage depend on that. A page at level 2 is indented by six blanks.
    for (PageRow const& page : mRows) mList->addItem(ToQt(page.name).prepend(QString(3 * page.level, ' ')));
    // One page needs no list.
    mList->setVisible(mRows.size() > 1);
    QObject::connect(mList, &QListWidget::currentRowChanged, [this](int index) { Show(index); });
  }
  ~Preferences() { delete window; }

  void ShowPage(Int32 id) {
    auto const found = std::ranges::find(mRows, id, [](PageRow const& row) { return row.page->id; });
    if (found == mRows.end()) return;
    // A change of row fills the panel through the connection made in the constructor, before the
    // window appears.
    mList->setCurrentRow(int(found - mRows.begin()));
    constexpr int Width = 600, Height = 640;
    // The size is given only when the window was hidden; a visible one keeps its size and is just
    // raised.
    if (!window->isVisible()) ShowWindow(*window, "Preferences", Look::Scaled(Width), Look::Scaled(Height));
    window->raise();
  }
  Int32 GetPage() const {
    int const row = mList->currentRow();
    return window && window->isVisible() && row >= 0 ? mRows[std::size_t(row)].page->id : 0;
  }
  // Turns null when Qt destroys the widget, so that the destructor then deletes nothing.
  QPointer<QWidget> window;

 private:
  void Show(int index) {
    AtomArray nodes;
    // Qt reports -1 when no row is current; the panel then gets an empty list.
    if (index >= 0) nodes.Append(mRows[std::size_t(index)].page->node);
    mPanel.SetNodes(nodes);
  }
  std::vector<PageRow> mRows;
  Panel mPanel;
  QListWidget* mList;

 public:
  // Has to stay below mPanel: members are constructed in the order of their declaration, and this
  // one is built from it.
  AttributePanel face;
};

std::unique_ptr<Preferences> gPreferences;  // since they were opened first

}

Bool PrefsLib::OpenDialog(Int32 page) {
  // Checked before anything is created, so an unknown page does not leave an empty window behind.
  if (!IsInterfaceRunning() || !FindPlugin(page, PluginType::PrefsPage)) return false;
  if (!gPreferences) gPreferences = std::make_unique<Preferences>();
  gPreferences->ShowPage(page);
  return true;
}

void PrefsLib::Close() {
  if (gPreferences) gPreferences->window->close();
}
Int32 PrefsLib::GetPage() { return gPreferences ? gPreferences->GetPage() : 0; }
// A page other than 0 implies that gPreferences exists, so it can be followed here.
AttributePanel* PrefsLib::GetPanel() { return GetPage() ? &gPreferences->face : nullptr; }

// The rows keep bare pointers to page records, so the window has to go before those are deleted.
void EndPreferences() { gPreferences = nullptr; }
