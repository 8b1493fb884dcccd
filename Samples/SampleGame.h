#pragma once

#include "GameData/DataFolder.h"

/// The data of the sample game: a street with lanterns and Ada, who lights them, a square, and her home.
GameData::DataFolder MakeSampleGame();
