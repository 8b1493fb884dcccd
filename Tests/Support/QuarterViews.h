#pragma once

#include "Tests/Support/Picture.h"

#include <functional>
#include <string>

class Camera;

/// Looks at each quarter of what a camera sees by itself. What lies across the borders must be there, too: else it
/// isn't drawn although it is in sight. Empty when all is as in the whole picture.
std::string FindWhatVanishes(Camera& camera, const Picture& whole, const std::function<Picture()>& look);
