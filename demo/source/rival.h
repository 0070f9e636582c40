// A car without a player drives by itself.
#pragma once

#include "car.h"

Controls drive_by_itself(int number);
