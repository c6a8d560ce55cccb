// Links to web pages, and the viewer of help pages. The viewer shows pages that lie on this computer; for all others it
// shows the way to the browser, since nothing is fetched here.
#include <QLabel>
#include <QTextBrowser>
#include <QUrl>
#include <algorithm>

#include "cinema/Files.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

class HyperLink : public Gadget {
 public:
  HyperLink(GadgetOrder const& order, QLabel* label) : Gadget(order, label), mLabel(label) {
    // The address goes to GeOpenHTML instead of being opened by the label.
    QObject::connect(label, &QLabel::linkActivated, [](QString const& url) { GeOpenHTML(FromQt(url)); });
    label->setMinimumHeight(Look::Scaled(Look::RowHeight));
    gui = std::make_unique<HyperLinkGui>(*this);
  }
  void SetLink(String const& url, String const& text) {
    mUrl = url;
    // Without a text the link shows its address.
    mText = text.IsEmpty() ? url : text;
    // Both parts are escaped, so a quote or an angle bracket in them stays text and cannot end the
    // attribute or the tag.
    mLabel->setText(QString("<a href=\"%1\">%2</a>").arg(ToQt(url).toHtmlEscaped(), ToQt(mText).toHtmlEscaped()));
  }
  GeData GetValue() const override { return mUrl; }
  String GetText() const override { return mText; }

 private:
  QLabel* const mLabel;
  String mUrl, mText;
};

// Keeps a history in mVisited with the shown page at mPlace. SetUrl only notes an address;
// DoAction with LoadPage then opens it, while Back and Forward move mPlace.
class HtmlViewer : public Gadget {
 public:
  struct Browser : QTextBrowser {
    // Only files beside the page: a page must not make this computer ask others.
    QVariant loadResource(int type, QUrl const& url) override {
      // Relative addresses are resolved against the current page first, so a picture named beside
      // it becomes a local file. Others yield an empty variant and are not loaded.
      QUrl const full = source().resolved(url);
      return full.isLocalFile() ? QTextBrowser::loadResource(type, full) : QVariant();
    }
    void doSetSource(QUrl const& url, QTextDocument::ResourceType type) override {
      if (url.isRelative() || url.isLocalFile()) QTextBrowser::doSetSource(url, type);
    }
  };

  HtmlViewer(GadgetOrder const& order, Browser* browser) : Gadget(order, browser), mBrowser(browser) {
    // Clicks arrive at anchorClicked instead of being followed by the browser widget, so that
    // local pages enter the history through Load and others go to GeOpenHTML.
    browser->setOpenLinks(false);
    browser->setFrameShape(QFrame::NoFrame);
    browser->document()->setDocumentMargin(Look::Scaled(16));
    QObject::connect(browser, &QTextBrowser::anchorClicked, [this](QUrl const& url) {
      QUrl const full = QUrl(ToQt(GetUrl())).resolved(url);
      full.isLocalFile() ? Load(FromQt(full.toString())) : static_cast<void>(GeOpenHTML(FromQt(full.toString())));
    });
    gui = std::make_unique<HtmlViewerGui>(*this);
  }
  GeData GetValue() const override { return GetUrl(); }
  String GetText() const override { return FromQt(mBrowser->toPlainText()); }
  // Before the first page is loaded the history is empty, and the noted address stands in for it.
  String GetUrl() const { return mPlace < mVisited.size() ? mVisited[mPlace] : mWanted; }

  void SetUrl(String const& url) { mWanted = url; }
  void DoAction(Int32 action) {
    enum { Back = 0, Forward = 1, LoadPage = 4 };
    if (action == Back && mPlace > 0)
      --mPlace;
    else if (action == Forward && mPlace + 1 < mVisited.size())
      ++mPlace;
    else if (action == LoadPage)
      return Load(mWanted);
    else
      return;
    Show();
  }

 private:
  void Load(String const& url) {
    // A new page drops what lay ahead: with A, B, C visited and A shown, loading D leaves A, D.
    // Loading the page that is shown adds no second entry.
    if (!mVisited.empty()) mVisited.resize(mPlace + 1);
    if (mVisited.empty() || !(mVisited.back() == url)) mVisited.push_back(url);
    mPlace = mVisited.size() - 1;
    Show();
  }
  // Needs a history that is not empty. Load has just filled it, and Back and Forward get here only
  // after moving within it.
  void Show() {
    QUrl const url(ToQt(mVisited[mPlace]));
    if (url.isLocalFile()) return mBrowser->setSource(url);
    QString const address = url.toString().toHtmlEscaped();
    mBrowser->setHtml(
        QString("<h3>This page is on the web</h3><p><a href=\"%1\">Open it in the browser</a></p>").arg(address));
  }

  Browser* const mBrowser;
  String mWanted;
  std::vector<String> mVisited;
  std::size_t mPlace = 0;
};

}

std::unique_ptr<Gadget> MakeHyperLink(GadgetOrder const& order) {
  return std::make_unique<HyperLink>(order, new QLabel);
}
std::unique_ptr<Gadget> MakeHtmlViewer(GadgetOrder const& order) {
  return std::make_unique<HtmlViewer>(order, new HtmlViewer::Browser);
}

void HyperLinkGui::SetLink(String const& url, String const& text) {
  // The cast holds because a HyperLink makes this object for itself in its constructor; the
  // viewer's functions below rely on the same.
  static_cast<HyperLink&>(mGadget).SetLink(url, text);
}
void HtmlViewerGui::SetUrl(String const& url, Int32) { static_cast<HtmlViewer&>(mGadget).SetUrl(url); }
String HtmlViewerGui::GetUrl() const { return static_cast<HtmlViewer&>(mGadget).GetUrl(); }
void HtmlViewerGui::DoAction(Int32 action) { static_cast<HtmlViewer&>(mGadget).DoAction(action); }
