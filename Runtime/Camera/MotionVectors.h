#pragma once

/// Whether cameras can render how far everything has moved since the last frame.
bool SupportsMotionVectors();
