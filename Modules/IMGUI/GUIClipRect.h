#pragma once

#include "Runtime/Math/Rectf.h"

/// Sets the rectangle outside of which the GUI's shaders draw nothing from here on. It is in the GUI's coordinates.
void SetGUIClipRect(const Rectf& rect);
