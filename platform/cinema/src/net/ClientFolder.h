#pragma once

#include "cinema/Filename.h"

// Makes the folder of a client that another machine's server has started; not set: there is no place for one. It is
// locked for as long as this process lives. So the next one here removes the folders of clients that were killed.
Filename MakeClientFolder();
