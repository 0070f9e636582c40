#include "support/test_data.h"

const char* const TEST_DATA = AZUZIRA_TEST_DATA;
