#pragma once

#include "GameData/Field.h"

namespace GameData
{

// Fields of the engine's larger value types, as objects and scripts hold them. The plain vectors are in Field.h.

Field Vector2Int(std::string name, std::array<int32_t, 2> value);
Field Vector3Int(std::string name, std::array<int32_t, 3> value);
Field RectInt(std::string name, std::array<int32_t, 4> value);
Field RectOffset(std::string name, std::array<int32_t, 4> leftRightTopBottom);
Field Bounds(std::string name, std::array<float, 3> center, std::array<float, 3> extent);
Field BoundsInt(std::string name, std::array<int32_t, 3> position, std::array<int32_t, 3> size);

/// Row by row.
Field Matrix4x4(std::string name, const std::array<float, 16>& rows);

/// Nine coefficients of red, then green, then blue.
Field SphericalHarmonics(std::string name, const std::array<float, 27>& coefficients);

/// Red is the lowest byte.
Field Color32(std::string name, uint32_t rgba);
Field LayerMask(std::string name, uint32_t mask);
Field PropertyName(std::string name, int32_t id);

struct Keyframe
{
    float time = 0;
    float value = 0;
    float inSlope = 0;
    float outSlope = 0;
    int32_t weightedMode = 0;
    float inWeight = 1 / 3.0F;
    float outWeight = 1 / 3.0F;
};

Field AnimationCurve(std::string name, const std::vector<Keyframe>& keys);

/// Up to eight colours and alphas, each with a time from 0 to 1. Mode 0 blends, 1 doesn't.
struct GradientKeys
{
    std::vector<std::pair<float, std::array<float, 3>>> colors;
    std::vector<std::pair<float, float>> alphas;
    uint8_t mode = 0;
};

Field Gradient(std::string name, const GradientKeys& keys);

/// A style of the immediate-mode GUI, without images or font.
Field GUIStyle(std::string name, std::string styleName);

} // namespace GameData
