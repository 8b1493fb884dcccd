#pragma once

#include "ScriptClasses/Script.h"

// A small game that plays itself. Ada lights the lanterns of her street, evening after evening; what happens is written
// into the player log, a line for each event, and Story.txt tells how it has to go.

namespace Lanterns
{
using namespace QuarnEngine;

/// printf-style. The lines begin with "> ".
void Tell(const char* format, ...) __attribute__((format(printf, 1, 2)));
int32_t CountLinesTold();
/// Keeps a picture of what this frame shows: "the street.png", beside the data of the game.
void TakePicture(const std::string& what);
} // namespace Lanterns
