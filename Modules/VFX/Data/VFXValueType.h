#pragma once

#include <cstdint>

/// The types of values of a visual effect, as assets and scripts number them.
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

/// The size of a type, in words of 4 bytes. kVFXNoIndex, with an error in the log, for a type that has none.
uint32_t GetVFXValueTypeSize(uint32_t type);

constexpr bool IsTextureValueType(uint32_t type)
{
    return type >= kVFXValueTexture2D && type <= kVFXValueCameraBuffer;
}
/// A TextureDimension; -1 for what is no texture of one dimension.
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
/// Numbers, vectors, matrices and booleans: all that lies in the words of a value alone.
constexpr bool IsPlainValueType(uint32_t type)
{
    return (type >= kVFXValueFloat && type <= kVFXValueUint32) || type == kVFXValueMatrix4x4 ||
           type == kVFXValueBoolean;
}
