#pragma once

#include <cstdint>

/// By what a texture is known that scripts draw into, or read: most of it by itself, some by what it is at that moment.
/// From 1 to 19 stand the textures of the present camera: see BuiltinRenderTextureType.
enum RenderTargetType : int32_t
{
    kRenderTargetTemporary = -4, ///< one that a command buffer has borrowed, by the name of a shader property
    kRenderTargetBuffer = -3,    ///< a surface, with the instance ID of its texture; 0: of the screen
    kRenderTargetRenderTexture = -2,
    kRenderTargetAnyTexture = -1,
    kRenderTargetNone = 0,
    kRenderTargetTexture = 20 ///< the same as any
};

struct RenderTargetKey
{
    int32_t type = kRenderTargetNone;
    int32_t nameID = -1;    ///< of a shader property; -1: the instance ID says it all
    int32_t instanceID = 0; ///< 0: none
};

/// Of a depth surface that is drawn with: shaders may read it meanwhile.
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
