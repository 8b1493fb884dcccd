#pragma once

#include <cstdint>

/// The types of values of a visual effect. Assets and scripts know the numbers.
enum VFXValueType : uint32_t
{
    kVFXValueNone,
    kVFXValueFloat,
    kVFXValueFloat2,
    kVFXValueFloat3,
    kVFXValueFloat4,
    kVFXValueInt32,
    kVFXValueUint32,
    kVFXValueTexture2D,
    kVFXValueTexture2DArray,
    kVFXValueTexture3D,
    kVFXValueTextureCube,
    kVFXValueTextureCubeArray,
    kVFXValueCameraBuffer, ///< a texture of any dimension
    kVFXValueMatrix4x4,
    kVFXValueCurve,
    kVFXValueColorGradient,
    kVFXValueMesh,
    kVFXValueBoolean = 18,
    kVFXValueGraphicsBuffer, ///< set while the game runs, never stored
    kVFXValueSkinnedMeshRenderer,
    kVFXValueTypeCount
};

constexpr uint32_t kVFXNoIndex = 0xFFFFFFFF;

/// The size of a type in words of 4 bytes. It is kVFXNoIndex, with an error in the log, for a type that has none.
uint32_t GetVFXValueTypeSize(uint32_t type);

constexpr bool IsTextureValueType(uint32_t type)
{
    return type >= kVFXValueTexture2D && type <= kVFXValueCameraBuffer;
}
/// The TextureDimension of a type, or -1 for one that is no texture of a single dimension.
constexpr int32_t GetVFXTextureDimension(uint32_t type)
{
    constexpr int8_t kDimensions[] = {2, 5, 3, 4, 6};
    return type >= kVFXValueTexture2D && type <= kVFXValueTextureCubeArray ? kDimensions[type - kVFXValueTexture2D]
                                                                           : -1;
}
constexpr bool IsObjectValueType(uint32_t type)
{
    return IsTextureValueType(type) || type == kVFXValueMesh || type == kVFXValueSkinnedMeshRenderer;
}
/// Whether a value is a number, a vector, a matrix or a boolean, and thus lies in its words alone.
constexpr bool IsPlainValueType(uint32_t type)
{
    return (type >= kVFXValueFloat && type <= kVFXValueUint32) || type == kVFXValueMatrix4x4 ||
           type == kVFXValueBoolean;
}
