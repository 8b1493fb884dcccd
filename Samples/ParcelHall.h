#pragma once

#include "GameData/DataFolder.h"

/// A game of its own, played for a few evenings: a hall where parcels fall from a chute. The head office
/// (HeadOffice.cpp, at the address) says how many, and wants to know how it went.
GameData::DataFolder MakeParcelHall(const std::string& headOffice);
