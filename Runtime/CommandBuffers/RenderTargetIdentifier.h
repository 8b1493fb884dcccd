#pragma once

#include <cstdint>

/// How scripts name a texture that they draw into, or read: mostly by itself, sometimes by the role that it plays. The
/// numbers from 1 to 19 are textures of the present camera: see BuiltinRenderTextureType.
enum RenderTargetType : int32_t
{
    kRenderTargetTemporary = -4, ///< one that a command buffer has borrowed, by the name of a shader property
    kRenderTargetBuffer = -3,    ///< a surface, with the instance ID of its texture; 0: of the screen
    kRenderTargetRenderTexture = -2,
    kRenderTargetAnyTexture = -1,
    kRenderTargetNone = 0,
    kRenderTargetTexture = 20 ///< the same as kRenderTargetAnyTexture
};

struct RenderTargetKey
{
    int32_t type = kRenderTargetNone;
    int32_t nameID = -1;    ///< of a shader property; -1: the instance ID says it all
    int32_t instanceID = 0; ///< 0: none
};

/// The parts of a depth surface that shaders may read while it is drawn with.
enum ReadOnlyTargetFlags : uint32_t
{
    kReadOnlyDepth = 1,
    kReadOnlyStencil = 2
};

struct RenderTargetPart
{
    int32_t mipLevel = 0;
    int32_t cubeFace = -1; ///< -1: none
    int32_t depthSlice = 0;
};

/// A texture, and which part of it to draw into. Scripts have the same record:
///
///     commands.AddGenerateMips(RenderTargetIdentifier::Of(texture->GetInstanceID()));
struct RenderTargetIdentifier : RenderTargetKey
{
    static RenderTargetIdentifier Of(int32_t instanceID) { return {{kRenderTargetTexture, -1, instanceID}}; }

    void* surface = nullptr; ///< may be gone by now
    RenderTargetPart part;
};
static_assert(sizeof(RenderTargetIdentifier) == 40);
