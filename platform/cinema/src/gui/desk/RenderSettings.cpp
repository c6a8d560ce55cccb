/*
 * Lists the active render settings and their video posts on the left and shows the chosen node in
 * a panel on the right. Read rebuilds the list when the nodes differ from the linked ones; Show
 * passes the node of a row to the panel.
 */
#include "cinema/src/gui/desk/RenderSettings.h"

#include <QListWidget>
#include <QSplitter>
#include <QVBoxLayout>
#include <algorithm>
#include <vector>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/RenderData.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/Panel.h"
#include "cinema/src/gui/ToQt.h"

namespace {

class Settings : public QSplitter {
 public:
  Settings() {
    addWidget(mParts = new QListWidget);
    addWidget(&mPanel.GetWidget());
    setStretchFactor(1, 1);
    setSizes({Look::Scaled(150), Look::Scaled(500)});
    connect(mParts, &QListWidget::currentRowChanged, [this](int row) { Show(row); });
  }

  void Read() {
    std::vector<BaseList2D*> nodes;
    BaseDocument const* const document = GetActiveDocument();
    RenderData* const settings = document ? document->GetActiveRenderData() : nullptr;
    if (settings) nodes.push_back(settings);
    for (BaseVideoPost* post = settings ? settings->GetFirstVideoPost() : nullptr; post; post = post->GetNext())
      nodes.push_back(post);
    // Same nodes in the same order leave everything alone, so a refresh keeps the chosen row.
    bool const isSame =
        std::ranges::equal(nodes, mNodes, {}, {}, [](BaseLink const& link) { return link.ForceGetLink(); });
    if (isSame) return;

    // Clearing and filling would otherwise call Show with rows and mNodes out of step. Hence Show
    // is called directly at the end.
    QSignalBlocker const silent(mParts);
    mParts->clear();
    mNodes.clear();
    for (BaseList2D* const node : nodes) {
      mNodes.emplace_back().SetLink(node);
      mParts->addItem(node == settings ? "Output" : ToQt(node->GetTypeName()));
    }
    // The renderer is what people come for.
    int const chosen = nodes.size() > 1 ? 1 : 0;
    mParts->setCurrentRow(chosen);
    Show(chosen);
  }

 private:
  void Show(int row) {
    AtomArray nodes;
    // Row -1, or an empty list without a document, gives the panel no nodes.
    if (row >= 0 && std::size_t(row) < mNodes.size()) nodes.Append(mNodes[std::size_t(row)].ForceGetLink());
    mPanel.SetNodes(nodes);
  }

  ::Panel mPanel;
  QListWidget* mParts;
  std::vector<BaseLink> mNodes;
};

}  // namespace

QWidget* MakeRenderSettings() { return new Settings; }
void RefreshRenderSettings(QWidget& widget) { static_cast<Settings&>(widget).Read(); }
