#include "cinema/DocumentFile.h"

#include <cstring>

#include "cinema/BaseDocument.h"
#include "cinema/HyperFile.h"
#include "cinema/Json.h"
#include "cinema/src/DocumentEvents.h"
#include "cinema/src/DocumentJson.h"

BaseDocument* ParseDocument(char const* json, String* error) {
  String text;
  JsonValue source;
  BaseDocument* document = nullptr;
  if (ParseJson(json, json ? Int64(std::strlen(json)) : 0, source, &text)) document = ReadJsonDocument(source, text);
  if (document) SendDocumentEventToAll(*document, DocumentEvent::Loaded);
  if (error) *error = text;
  return document;
}

BaseDocument* LoadDocument(Filename const& name, SCENEFILTER, BaseThread*, String* error) {
  String text;
  JsonValue source;
  BaseDocument* document = nullptr;
  if (ReadJson(name, source, &text)) document = ReadJsonDocument(source, text);
  if (document) {
    document->SetDocumentPath(name.GetDirectory());
    document->SetDocumentName(name.GetFile());
    SendDocumentEventToAll(*document, DocumentEvent::Loaded);
  }
  if (error) *error = text;
  return document;
}
