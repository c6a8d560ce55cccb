#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

class Dice;

// The machines that render in a storm, and what happens to them: client processes of this host, and others that only a
// line leads to, as ssh is one.
class Machines {
 public:
  static void add(int count, Dice&);
  static std::vector<pid_t> find();  // the clients that live, frozen or not
  static void strike(Dice&);         // one of them, or its line
  static void calm(Dice&);           // all are well, and one is new
  // Ends all; what they leave behind on any side, empty: nothing.
  static std::string remove();
};
