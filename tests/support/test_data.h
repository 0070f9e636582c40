// Where the files lie that tests read.
#pragma once

extern const char* const TEST_DATA;  // tests/data
