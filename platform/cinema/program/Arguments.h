#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cinema/Host.h"

// What the command line asks for: how the host starts, and the steps it then does in the order given.
struct Arguments {
  enum class Action {
    New,
    Open,
    Set,
    Need,
    Command,
    Python,
    Eval,
    Script,
    Render,
    View,
    Save,
    Show,
    Pictures,
    DrawIcons,
    ListPlugins,
    DumpMenus,
    DumpNode
  };
  struct Step {
    Action action;
    std::string value;  // file, PATH=VALUE, id, path or code, as the action needs
  };

  HostOptions host;
  std::vector<std::string> pluginFolders;
  std::vector<Step> steps;
  std::optional<int> frame, lastFrame, engine;  // lastFrame: of a range, an image each
  int width = 0, height = 0;                    // 0: as the render settings say
  int timeoutSeconds = 0;                       // 0: none
  int copySeconds = 60;                         // between the copies that the desk makes of a changed document
  int clientCount = 0;                          // processes that help to render
  std::vector<String> machines;                 // others that do, by the commands that run one there
  bool isClient = false;                        // such a process itself
  bool hasTestPlugin = false;                   // plug-ins then offer what only tests use
  bool help = false;
};

// False with a readable error when the arguments make no sense.
bool ReadArguments(int count, char const* const* values, Arguments& result, std::string& error);
char const* GetUsage();
