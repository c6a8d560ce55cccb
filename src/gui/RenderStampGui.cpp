/*
 * Edits a text with tokens, optionally with a switch, and lists the known tokens in a table below
 * when the control is maximised. InitValues fills the table from the help text and keeps a number
 * for each row in tokenCodes. A double click on a row goes through insertToken into the text
 * field, and followCursor goes the other way, from the cursor to a row. SetData and GetData
 * convert between the stored string, which may start with a letter for the switch, and the members
 * text and enabled. Edits are reported to the parent by UpdateValues.
 */
#include "gui/RenderStampGui.h"

#include <algorithm>
#include <string_view>

#include "nubrixcore/Help.h"

namespace Kestal::Nubrix {

namespace {

enum Gadget : Int32 { All = 999, Row, Switch, Text, ListGroup = 1010, List };
constexpr Int32 TOKEN = FourCC("opid"), DESCRIPTION = FourCC("desc");  // columns
constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT, MAXIMISED = 2;

constexpr Int32 CHECKABLE = 10000, VFB_TITLE = 10001;
constexpr CustomProperty PROPERTIES[] = {{CHECKABLE, "CHECKABLE", 1}, {VFB_TITLE, "VFB_TITLE", 1}, {-1, nullptr, 0}};

// The letters of a token in one number.
Int32 getTokenCode(std::string_view token) {
  // Each letter takes eight bits and the percent sign is left out: "%ab" gives 0x6162, as does
  // "ab". The cast to uint8_t keeps a byte above 127 from spreading its sign over the letters
  // before it.
  UInt32 code = 0;
  for (char const c : token)
    if (c != '%') code = code << 8 | uint8_t(c);
  return Int32(code);
}

}

RenderStampGui::RenderStampGui(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin), checkable(settings.GetBool(CHECKABLE)), vfbTitle(settings.GetBool(VFB_TITLE)) {}

Bool RenderStampGui::CreateLayout() {
  constexpr Int32 LIST_HEIGHT = 50;
  BeginGroup(All, FILL, 1, 1);
  BeginGroup(Row, BFH_SCALEFIT | BFV_TOP, 2, 1);
  if (checkable) AddSwitch(Switch, 0, {});
  AddTextField(Text, BFH_SCALEFIT);
  EndGroup();
  BeginGroup(ListGroup, FILL, 1, 1);
  AddTable(List, FILL, 0, LIST_HEIGHT);
  EndGroup();
  EndGroup();
  BaseContainer columns;
  for (Int32 const column : {TOKEN, DESCRIPTION}) columns.SetInt32(column, LV_COLUMN_TEXT);
  // The view needs the table gadget, so it is attached after the layout has created it.
  view.AttachTo(this, List);
  view.SetColumns(2, columns);
  // Hides the table at once unless the control is already maximised.
  LayoutModeChanged();
  return true;
}

void RenderStampGui::LayoutModeChanged() {
  Hide(List, GetLayoutMode() != MAXIMISED);
  Relayout(ListGroup);
}

// --- values

void RenderStampGui::prefix(::String& text) {
  if (!checkable) return;
  std::string const stored = text.ToUtf8();
  // "Eabc" is switched on with the text "abc", "Dabc" is off with the same text. A string with
  // neither letter counts as off and stays whole.
  enabled = stored.starts_with('E');
  if (enabled || stored.starts_with('D')) text = text.SubStr(1, text.GetLength() - 1);
}

Bool RenderStampGui::SetData(TriState<GeData> const& value) {
  text = value.value.GetString();
  prefix(text);
  showValues();
  return true;
}

TriState<GeData> RenderStampGui::GetData() {
  // The reverse of prefix. With a switch the letter is always written, so a text that itself
  // starts with E survives: "End", switched off, is stored as "DEnd" and read back as "End".
  return {GeData(checkable ? ::String(enabled ? "E" : "D") + text : text), false};
}

void RenderStampGui::showValues() {
  if (checkable) PutSwitch(Switch, enabled);
  PutText(Text, text);
}

void RenderStampGui::UpdateValues() {
  BaseContainer changed(BFM_ACTION);
  changed.SetInt32(BFM_ACTION_ID, GetId());
  changed.SetData(BFM_ACTION_VALUE, GetData().value);
  TellParent(changed);
}

// --- tokens

Bool RenderStampGui::InitValues() {
  String const help =
      vfbTitle ? getVfbTitlePlaceHolderHelp({}, "\t", "\n") : getRenderStampPlaceHolderHelp({}, "\t", "\n");
  std::string const lines = help.toUtf8();
  // listToken takes the number of codes as its next row, so clearing them makes the rows start
  // from 0 again.
  tokenCodes.clear();
  // Each line of the help is a token, a tab and a description. A line that lacks its tab or its
  // line break ends the loop and is not listed.
  for (std::size_t start = 0, tab, end; start < lines.size(); start = end + 1) {
    tab = lines.find('\t', start);
    end = lines.find('\n', tab);
    if (tab == lines.npos || end == lines.npos) break;
    listToken(lines.substr(start, tab - start).c_str(), lines.substr(tab + 1, end - tab - 1).c_str());
  }
  listToken("%bpn", "Nubrix plugin build name");
  view.Refresh();
  showValues();
  return true;
}

void RenderStampGui::listToken(::String const& token, ::String const& description) {
  BaseContainer row;
  row.SetString(TOKEN, token);
  row.SetString(DESCRIPTION, description);
  // The row is set before the code is pushed, so that the code at index i belongs to row i;
  // followCursor depends on this.
  view.SetRow(Int32(tokenCodes.size()), row);
  tokenCodes.push_back(getTokenCode(token.ToUtf8()));
}

Int32 RenderStampGui::ask(Int32 question) {
  BaseContainer answer;
  TellGadget(Text, BaseContainer(question), &answer);
  return answer.GetInt32(0);
}

// What is selected makes room.
void RenderStampGui::insertToken(Int32 row) {
  BaseContainer texts;
  if (!view.GetRow(row, texts)) return;
  ::String const token = texts.GetString(TOKEN);
  if (ReadText(Text, text)) {
    Int64 const length = text.GetLength();
    // The cursor can stand before the start of the block, hence the sorting. Without a block both
    // numbers are equal and the token is purely inserted.
    auto const [first, last] = std::minmax({ask(FourCC("getb")), ask(FourCC("getc"))});
    // Keeps both ends inside the text. In "a %x b" with 2 to 4 selected, "%yz" gives "a " + "%yz"
    // + " b".
    Int64 const start = std::clamp<Int64>(first, 0, length), end = std::clamp<Int64>(last, 0, length);
    text = text.SubStr(0, start) + token + text.SubStr(end, length - end);
  } else {
    text = token;
  }
  PutText(Text, text);
  UpdateValues();
}

// Scrolls to the token at the cursor, or to the one that is selected.
void RenderStampGui::followCursor() {
  Int32 const start = ask(FourCC("getb")), cursor = ask(FourCC("getc"));
  ::String content;
  ReadText(Text, content);
  // While cursor, block and text stay the same the table is left alone, so the user can scroll it
  // freely.
  if (start == lastBlockStart && cursor == lastCursor && content == text) return;
  lastBlockStart = start;
  lastCursor = cursor;

  constexpr Int32 LONGEST = 4;
  Int32 const length = Int32(content.GetLength());
  ::String token;
  if (start != cursor) {
    // A longer selection cannot be a single token and leaves token empty, which ends the search.
    if (std::abs(cursor - start) <= LONGEST) token = content.SubStr(std::min(start, cursor), std::abs(cursor - start));
  } else {
    // Looks back from the cursor over at most four positions for the nearest percent sign. In "a
    // %bpn" with the cursor at 4 it is found at 2, and "%bpn" is taken. A cursor behind the last
    // character has nothing to read, hence the test against length.
    for (Int32 i = cursor; i >= 0 && i > cursor - LONGEST && token.IsEmpty(); --i)
      if (i < length && content.SubStr(i, 1) == "%") token = content.SubStr(i, std::min(LONGEST, length - i));
  }
  // The longest match wins: "%b x" is tried whole, then as "%b " and then as "%b". A single
  // character is not looked up.
  for (; token.GetLength() >= 2; token = token.SubStr(0, token.GetLength() - 1)) {
    auto const found = std::find(tokenCodes.begin(), tokenCodes.end(), getTokenCode(token.ToUtf8()));
    if (found == tokenCodes.end()) continue;
    view.ScrollTo(Int32(found - tokenCodes.begin()), 0);
    return;
  }
}

// --- events

Bool RenderStampGui::Message(BaseContainer const& message, BaseContainer& result) {
  // Other messages give 0, which is the id of none of the gadgets here.
  Int32 const used = message.GetId() == BFM_ACTION ? message.GetInt32(BFM_ACTION_ID) : 0;
  if (used == Switch || used == Text) {
    Bool isOn = enabled;
    ReadSwitch(Switch, isOn);
    enabled = isOn;
    ReadText(Text, text);
    UpdateValues();
  }
  if (used == List && message.GetInt32(BFM_ACTION_VALUE) == LV_SIMPLE_DOUBLECLICK)
    insertToken(message.GetInt32(LV_SIMPLE_ITEM_ID));
  // The table is hidden in the other layout mode, so there is nothing to scroll.
  if (message.GetId() == FourCC("inte") && GetLayoutMode() == MAXIMISED) followCursor();
  return iCustomGui::Message(message, result);
}

CustomProperty const* RenderStampGuiData::GetProperties() { return PROPERTIES; }

Int32 RenderStampGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DataType::String};
  types = TYPES;
  return 1;
}

}
