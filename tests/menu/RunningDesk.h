#pragma once

#include "cinema/Desktop.h"
#include "menu/DeskHand.h"
#include "support/RunningHost.h"

// A host with its main window open on a new document, without the renderer.
class RunningDesk : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    host->Launch();
    ShowDesktop();
    host->Pump();
    window = DeskHand::FindWindow("Untitled");
    ASSERT_TRUE(window);
  }

  QWidget* window = nullptr;
};
