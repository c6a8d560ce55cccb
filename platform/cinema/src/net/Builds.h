#pragma once

#include <string>

#include "cinema/Types.h"

// The programs that this process runs of its own build, a line each: the file's name and what tells its content.
std::string GetBuilds();
// Two processes: is what both of them run the same?
Bool AreSameBuilds(std::string const& one, std::string const& other);
