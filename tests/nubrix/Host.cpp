/*
 * Registers the host environment before main runs; googletest then owns it.
 */
#include "support/RunningHost.h"

static auto* const environment = testing::AddGlobalTestEnvironment(new HostForAllTests);
