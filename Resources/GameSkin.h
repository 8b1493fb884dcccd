#pragma once

#include "GameData/SerializedFile.h"

/// Adds the look of the immediate-mode GUI in games: "GameSkin.guiskin" with its pictures and the script of its class.
/// The engine knows each by its number.
void AddGameSkin(GameData::SerializedFile& file);
