/*
 * Holds the single capabilities record of the OpenGL device and a constant table that gives each
 * context level its version, shader capabilities and names.
 */
#include "Platform/OpenGL/GraphicsCapsGLES.h"

#include <iterator>

GraphicsCapsGLES& GetGLCaps()
{
    static GraphicsCapsGLES s_Caps;
    return s_Caps;
}

const GLContextLevelDesc& GetGLContextLevelDesc(uint32_t level)
{
#define NAMES(text) " <OpenGL " text ">", " <OpenGL " text " (no extensions)>"
    static constexpr GLContextLevelDesc kLevels[] = {
        {2, 0, 0xE3, NAMES("ES 2.0")},         {3, 0, 0xFEB, NAMES("ES 3.0")},    {3, 1, 0x10CFEB, NAMES("ES 3.1")},
        {3, 1, 0x10CFEB, NAMES("ES 3.1 AEP")}, {3, 2, 0x10CFEB, NAMES("ES 3.2")}, {3, 2, 0x1FFF, NAMES("3.2")},
        {3, 3, 0x1FFF, NAMES("3.3")},          {4, 0, 0x1FFF, NAMES("4.0")},      {4, 1, 0x133FFF, NAMES("4.1")},
        {4, 2, 0x133FFF, NAMES("4.2")},        {4, 3, 0x13FFFF, NAMES("4.3")},    {4, 4, 0x13FFFF, NAMES("4.4")},
        {4, 5, 0x13FFFF, NAMES("4.5")}};
#undef NAMES
    static_assert(std::size(kLevels) == kGfxLevelCount - 1);
    // Level 1 reads row 0, ES 2.0. Rows must follow the order of the levels, since the assertion
    // checks only their number.
    return kLevels[level - 1];
}
