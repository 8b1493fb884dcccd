#pragma once

#include <cstdint>

/// The displays besides the main one. Each that the game draws for has a window.
class SecondaryDisplayList
{
public:
};
