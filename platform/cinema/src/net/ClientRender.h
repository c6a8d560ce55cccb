#pragma once

#include <functional>

#include "cinema/src/net/Records.h"

// What a client of the render network does with a job: a RenderResult. `place` is the file that the document takes
// itself for, so that names beside it lead to nothing of the server's; `begins` is called once the job is known.
Int32 RenderReceivedJob(ByteBuffer const& record, Filename const& place, NetRenderService&, BaseThread&,
                        std::function<void(JobRecord const&)> const& begins);
