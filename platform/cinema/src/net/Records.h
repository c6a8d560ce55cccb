#pragma once

#include <memory>

#include "cinema/HyperFile.h"
#include "cinema/NetRender.h"
#include "cinema/src/FileStamp.h"

// What the records of a Connection hold. Packing answers null when there is no memory, reading false when the bytes
// make no sense.
using Bytes = std::shared_ptr<ByteBuffer>;

Bytes PackBuffer(Int32 result, NetRenderBuffer const&);
Bytes PackBufferHead(Int32 result, NetRenderBuffer const&);           // what comes before its bytes
Bool ReadBuffer(ByteBuffer const&, Int32& result, NetRenderBuffer&);  // its bytes stay the record's

Bytes PackMessage(BaseContainer const&);
Bool ReadMessage(ByteBuffer const&, BaseContainer&);

Bytes PackNumber(Int32);
Int32 ReadNumber(ByteBuffer const&, Int32 preset);

// A file that a client wants, and which content of it the client has; a default stamp: none.
Bytes PackWish(Filename const&, FileStamp const& known);
Bool ReadWish(ByteBuffer const&, Filename&, FileStamp& known);
// The answer begins with it.
struct FileHead {
  enum State : Int32 { Missing, Known, New } state = Missing;
  FileStamp stamp;
};

struct JobRecord {
  C4DUuid job, server;
  Int32 width = 0, height = 0;  // of the picture
  BaseContainer settings;
};
Bytes PackJob(JobRecord const&, BaseDocument& document);
// The document, the caller's; `place` is the file that it takes itself for. Null: damaged, or no memory.
BaseDocument* ReadJob(ByteBuffer const&, JobRecord&, Filename const& place, String& error);
