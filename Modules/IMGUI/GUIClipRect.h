#pragma once

#include "Runtime/Math/Rectf.h"

/// Whatever the GUI's shaders draw from here on is seen only in there. The rectangle is in the GUI's coordinates.
void SetGUIClipRect(const Rectf& rect);
