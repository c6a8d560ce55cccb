// The host's main window, and the windows beside it.
#include "cinema/Desktop.h"

#include <QApplication>
#include <QCloseEvent>
#include <QDockWidget>
#include <QKeyEvent>
#include <QLabel>
#include <QMainWindow>
#include <QMenuBar>
#include <QPointer>
#include <QProgressBar>
#include <QStatusBar>
#include <QToolBar>
#include <QVBoxLayout>
#include <set>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/HostDialogs.h"
#include "cinema/Icons.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/AttributeManager.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/ConsoleWindow.h"
#include "cinema/src/gui/desk/Desk.h"
#include "cinema/src/gui/desk/DocumentTree.h"
#include "cinema/src/gui/desk/Keys.h"
#include "cinema/src/gui/desk/MaterialList.h"
#include "cinema/src/gui/desk/MenuFilling.h"
#include "cinema/src/gui/desk/PictureWindow.h"
#include "cinema/src/gui/desk/RenderSettings.h"
#include "cinema/src/gui/desk/ViewWidget.h"
#include "cinema/src/render/RenderRun.h"
#include "cinema/src/render/ViewRender.h"

namespace {

// Quick ways to what is needed most; 0: a gap.
constexpr Int32 ToolRows[] = {HostCommand::Undo,
                              HostCommand::Redo,
                              0,
                              Osphere,
                              Ocube,
                              NodeType::Cylinder,
                              NodeType::Plane,
                              NodeType::Floor,
                              Onull,
                              0,
                              Ocamera,
                              1032104,
                              1053478,
                              1032153,
                              0,
                              HostCommand::RenderView,
                              HostCommand::RenderToPictureViewer,
                              HostCommand::StopRendering,
                              1034465,
                              0,
                              HostCommand::RenderSettings,
                              HostCommand::PictureViewer};

// The least that no other document without a name has.
Int32 FindFreeNumber() {
  std::set<Int32> taken;
  for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext())
    if (!document->GetDocumentName().IsSet()) taken.insert(SourceOf(*document).number);
  Int32 number = 1;
  while (taken.contains(number)) ++number;
  return number;
}

String GetShownName(BaseDocument& document) {
  String const name = document.GetDocumentName().GetString();
  if (!name.IsEmpty()) return name;
  // A reference into the document's own data: the number is chosen once and kept, so the shown
  // name stays the same when other documents close.
  Int32& number = SourceOf(document).number;
  if (!number) number = FindFreeNumber();
  return number > 1 ? "Untitled " + IntToString(number) : String("Untitled");
}

// Holds the view, the docks, the tools and the status line. Refresh brings them up to date when
// something changed, while a timer calls ShowStatus for what goes on by itself, such as a render.
class MainWindow : public QMainWindow {
 public:
  MainWindow() : mTree(MakeDocumentTree()), mMaterials(MakeMaterialList()), mTimer([this] { ShowStatus(); }) {
    setObjectName("desktop");
    // The right docks reach down to the bottom; the materials end beside them.
    setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
    setCentralWidget(mView = MakeViewWidget());
    AddTools();
    QDockWidget* const objects = AddDock(Qt::RightDockWidgetArea, "Objects", mTree.widget);
    QDockWidget* const attributes = AddDock(Qt::RightDockWidgetArea, "Attributes", &GetAttributeManagerWidget());
    QDockWidget* const materials = AddDock(Qt::BottomDockWidgetArea, "Materials", WithMenu(mMaterials.widget));
    statusBar()->addWidget(mStatus = new QLabel("Ready"), 1);
    statusBar()->addPermanentWidget(mProgress = new QProgressBar);
    mProgress->setFixedWidth(Look::Scaled(160));
    mProgress->hide();
    resizeDocks({attributes}, {Look::Scaled(420)}, Qt::Horizontal);
    resizeDocks({objects, attributes}, {Look::Scaled(300), Look::Scaled(540)}, Qt::Vertical);
    resizeDocks({materials}, {Look::Scaled(140)}, Qt::Vertical);
    constexpr Int32 EveryMs = 100;
    mTimer.Start(EveryMs);
    // Comes last, because it fills the material menu bar that WithMenu made above.
    ReadMenus();
  }

  void ReadMenus() {
    FillMenuBar(*menuBar(), "M_EDITOR");
    // The open documents stand below what the menu has already.
    QMenu* windows = nullptr;
    // The menu is found by its shown text, and made if the filling brought none of that name.
    for (QAction const* const menu : menuBar()->actions())
      if (menu->text() == "Window") windows = menu->menu();
    if (!windows) windows = menuBar()->addMenu("Window");
    windows->addSeparator();
    // The number of entries is taken after the separator was added. ListDocuments deletes down to
    // it each time the menu opens, so the menu's own entries stay and the documents are listed
    // anew.
    connect(windows, &QMenu::aboutToShow, windows,
            [windows, own = int(windows->actions().size())] { ListDocuments(*windows, own); });
    FillMenuBar(*mMaterialMenus, "M_MATERIAL_MANAGER");
  }

  void Refresh() {
    mView->update();
    mTree.refresh(*mTree.widget);
    mMaterials.refresh(*mMaterials.widget);
    BaseDocument* const document = GetActiveDocument();
    QString const title = document ? GetTitle(*document) : QString();
    if (title != windowTitle()) setWindowTitle(title);
    ShowTools();
  }
  void RefreshView() { mView->update(); }

 private:
  static QString GetTitle(BaseDocument& document) {
    return ToQt(GetShownName(document)) + (document.IsChanged() ? " *" : "");
  }

  // The open documents; the chosen one comes on the screen.
  static void ListDocuments(QMenu& menu, int own) {
    while (menu.actions().size() > own) delete menu.actions().back();
    for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext()) {
      // Qt takes a single & as the mark of a shortcut letter, so it is doubled to be shown.
      QAction* const entry = menu.addAction(GetTitle(*document).replace('&', "&&"));
      entry->setCheckable(true);
      entry->setChecked(document == GetActiveDocument());
      // A link instead of a pointer: the document may be gone by the time the entry is triggered,
      // and then nothing is activated.
      BaseLink link;
      link.SetLink(document);
      connect(entry, &QAction::triggered, [link] {
        if (BaseList2D* const chosen = link.ForceGetLink()) SetActiveDocument(static_cast<BaseDocument*>(chosen));
        EventAdd();
      });
    }
  }

  void AddTools() {
    mTools = addToolBar("Tools");
    mTools->setMovable(false);
    mTools->setIconSize({Look::Scaled(24), Look::Scaled(24)});
    for (Int32 const command : ToolRows) {
      if (command == 0) {
        mTools->addSeparator();
        continue;
      }
      if (CommandName(command).IsEmpty()) continue;  // of a plug-in that is not there
      NodeIcon icon;
      FindIcon(command, icon);
      QAction* const tool = mTools->addAction(QIcon(QPixmap::fromImage(ToQt(icon))), ToQt(CommandName(command)));
      // ShowTools reads the command back from here to ask for its state.
      tool->setData(command);
      connect(tool, &QAction::triggered, [command] { CallCommand(command); });
    }
  }

  QDockWidget* AddDock(Qt::DockWidgetArea area, char const* title, QWidget* content) {
    auto* const dock = new QDockWidget(title);
    dock->setObjectName(title);
    // The docks can be moved, but neither closed nor floated, so no command is needed to bring
    // them back.
    dock->setFeatures(QDockWidget::DockWidgetMovable);
    dock->setWidget(content);
    addDockWidget(area, dock);
    return dock;
  }

  QWidget* WithMenu(QWidget* list) {
    auto* const whole = new QWidget;
    auto* const column = new QVBoxLayout(whole);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(mMaterialMenus = new QMenuBar);
    column->addWidget(list, 1);
    list->setMinimumHeight(Look::Scaled(104));
    return whole;
  }

  void ShowTools() {
    for (QAction* const tool : mTools->actions()) {
      Int32 const state = tool->isSeparator() ? 0 : CommandState(tool->data().toInt());
      tool->setEnabled(state & CommandEnabled);
      // A button is checkable only while its command is checked; otherwise it looks and acts like
      // a plain one.
      tool->setCheckable(state == CommandChecked);
      tool->setChecked(state == CommandChecked);
    }
  }

  // Runs ten times a second. The status bar's own text comes first, then that of the render run,
  // then a plain word for a running render; a pick session replaces them all, since it waits for
  // the user.
  void ShowStatus() {
    ViewRender::Get().ShowProgress();
    ShowTools();  // a render may have ended
    StatusBar status = GetStatusBar();
    constexpr Int32 ToView = 2, ToPictureViewer = 3;
    if (status.text.IsEmpty()) status.text = RenderRun::GetStatusText();
    if (status.text.IsEmpty() && (CheckIsRunning(ToView) || CheckIsRunning(ToPictureViewer))) status.text = "Rendering";
    BaseDocument* const document = GetActiveDocument();
    if (document && document->Pick(nullptr)) status.text = "Click an object in the view or in the list, or press Esc";
    // Stores the new status and compares it with the one before, so the widgets are touched only
    // when something changed.
    if (std::exchange(mShown, status) == status && mStatus->text().size()) return;
    mStatus->setText(status.text.IsEmpty() ? "Ready" : ToQt(status.text));
    mProgress->setVisible(status.percent >= 0 || status.spin);
    // A range from 0 to 0 makes Qt show a busy bar without a percentage.
    mProgress->setRange(0, status.spin ? 0 : 100);
    mProgress->setValue(std::max(0, status.percent));
  }

  void keyPressEvent(QKeyEvent* event) override {
    BaseDocument* const document = GetActiveDocument();
    if (event->key() != Qt::Key_Escape || !document) return QMainWindow::keyPressEvent(event);
    // Esc ends a pick session first; a render in the view is broken off only if none is running.
    if (document->Pick(nullptr)) return document->StopPickSession(true);
    ViewRender::Get().Break();
  }
  void closeEvent(QCloseEvent* event) override { event->setAccepted(MayCloseAll()); }
  // Asks about pictures first and then about each document in turn. The first refusal keeps the
  // window open, though earlier documents may have been saved by then.
  static Bool MayCloseAll() {
    if (!Desk::MayLosePictures()) return false;
    for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext())
      if (!Desk::MayClose(*document)) return false;
    return true;
  }

  QWidget* mView;
  DocumentTree mTree;
  MaterialList mMaterials;
  QToolBar* mTools;
  QMenuBar* mMaterialMenus;
  QLabel* mStatus;
  QProgressBar* mProgress;
  StatusBar mShown;
  HostTimer mTimer;
};

// They live until the host ends, open or not.
struct Windows {
  QPointer<MainWindow> main;
  PictureWindow pictures{};
  QPointer<QWidget> settings, console;
};
Windows gWindows;

}  // namespace

void ShowDesktop() {
  if (!IsInterfaceRunning()) return;
  if (!GetActiveDocument()) CallCommand(HostCommand::NewDocument);
  if (!gWindows.main) gWindows.main = new MainWindow;
  SetMainWindow(*gWindows.main);
  // Must come before ShowWindow, which is given the window title that Refresh sets.
  gWindows.main->Refresh();
  constexpr int Width = 1440, Height = 900;
  ShowWindow(*gWindows.main, FromQt(gWindows.main->windowTitle()), Look::Scaled(Width), Look::Scaled(Height));
}

Bool IsDesktopOpen() { return gWindows.main && gWindows.main->isVisible(); }

void Desk::ChooseRenderer(BaseDocument& document) {
  Int32 const renderer = GetHostState()->options.renderer;
  RenderData* const settings = document.GetActiveRenderData();
  // A renderer of 0 leaves the document's settings as they are.
  if (!renderer || !settings) return;
  BaseVideoPost* const post = BaseVideoPost::Alloc(renderer);
  // If the renderer's video post cannot be made, the engine is not switched to it either.
  if (!post) return;
  settings->InsertVideoPost(post);
  settings->GetDataInstance()->SetInt32(RDATA_RENDERENGINE, renderer);
}

// Asks until the document has no changes left. A save can fail or be cancelled, which leaves the
// document changed and brings the question back; after 20 rounds that counts as cancelled.
Bool Desk::MayClose(BaseDocument& document) {
  String const save = "Save", leave = "Don't Save";
  constexpr Int32 MostTimes = 20;  // a script may insist on what fails
  for (Int32 i = 0; document.IsChanged(); ++i) {
    if (i == MostTimes) return false;
    if (&document != GetActiveDocument()) {
      SetActiveDocument(&document);  // the user sees what the question is about
      EventAdd();
    }
    String const answer = AskWhich("Save the changes of " + GetShownName(document) + "?", {save, leave});
    if (answer == leave) return true;
    // Closing the question without choosing a button counts as cancelling, too.
    if (!(answer == save)) return false;
    CallCommand(HostCommand::SaveDocument);
  }
  return true;
}

// Closing the main window runs its closeEvent, which asks the questions. Without a window the
// result is false as well.
Bool Desk::Close() { return gWindows.main && gWindows.main->close(); }

Bool Desk::ShowRenderSettings() {
  if (!IsInterfaceRunning()) return false;
  if (!gWindows.settings) gWindows.settings = MakeRenderSettings();
  // Done before each showing, because Desk::Refresh passes over the settings while they are
  // hidden.
  RefreshRenderSettings(*gWindows.settings);
  ShowWindow(*gWindows.settings, "Render Settings", Look::Scaled(700), Look::Scaled(760));
  return true;
}

Bool Desk::ShowPictureViewer() {
  if (!IsInterfaceRunning()) return false;
  // The window comes with its own functions, so the whole struct is replaced and not just the
  // widget.
  if (!gWindows.pictures.widget) gWindows.pictures = MakePictureWindow();
  gWindows.pictures.refresh(*gWindows.pictures.widget);
  ShowWindow(*gWindows.pictures.widget, "Picture Viewer", Look::Scaled(900), Look::Scaled(620));
  return true;
}

Bool Desk::ShowConsole() {
  if (!IsInterfaceRunning()) return false;
  if (!gWindows.console) gWindows.console = MakeConsoleWindow();
  ShowWindow(*gWindows.console, "Console", Look::Scaled(900), Look::Scaled(420));
  return true;
}

BaseBitmap* Desk::GetShownPicture() {
  return gWindows.pictures.widget ? gWindows.pictures.getShown(*gWindows.pictures.widget) : nullptr;
}

void Desk::RefreshView() {
  // A hidden or missing desktop is skipped; ShowDesktop refreshes it when it opens.
  if (IsDesktopOpen()) gWindows.main->RefreshView();
}

void Desk::Refresh() {
  if (IsDesktopOpen()) gWindows.main->Refresh();
  if (gWindows.settings && gWindows.settings->isVisible()) RefreshRenderSettings(*gWindows.settings);
}

void Desk::Forget() {
  // The attribute manager's widget is only borrowed by the dock. It is taken out first, since Qt
  // deletes children along with their parent.
  if (gWindows.main) GetAttributeManagerWidget().setParent(nullptr);
  delete gWindows.main;
  delete gWindows.pictures.widget;
  delete gWindows.settings;
  delete gWindows.console;
  // Also clears the picture window's functions, so the viewer can be made anew from an empty
  // state.
  gWindows = {};
}
