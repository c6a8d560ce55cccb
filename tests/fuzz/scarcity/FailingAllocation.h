#pragma once

// Counts the allocations of the process from now on, in all threads. The one with the given number finds no memory; a
// negative number spares all.
void failAllocation(long number);
long stopFailing();  // how many there were
// The calls that led to it, one a line, to standard output; works in a signal handler.
void printFailedAllocation();
