#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

/// A flare whose elements all show the first image of its texture, where the light is.
inline GameData::StoredObject StoredFlare(int elementCount)
{
    using namespace GameData;
    const Field element =
        Struct("data", "FlareElement",
               {UInt("m_ImageIndex", 0), Float("m_Position", 0), Float("m_Size", 40), Color("m_Color", {1, 1, 1, 1}),
                Bool("m_UseLightColor", true), Bool("m_Rotate", false), Bool("m_Zoom", false), Bool("m_Fade", true)});
    return {
        .classID = 121,
        .className = "Flare",
        .fields = {String("m_Name", "", 0x80001), Reference("m_FlareTexture", "Texture", {}), Int("m_TextureLayout", 3),
                   Sequence("m_Elements", "vector", element, std::vector<Field>(size_t(elementCount), element)).Align(),
                   Bool("m_UseFog", true)}};
}
