#pragma once

#include <cstdint>

// The fixed part of the drawing pipeline. A device makes a state object of each description, keeps it as long as it
// lives, and gives the same one for the same description. Descriptions have no gaps, so that their bytes tell whether
// they are the same.

enum BlendMode : uint8_t
{
    kBlendZero,
    kBlendOne,
    kBlendDstColor,
    kBlendSrcColor,
    kBlendOneMinusDstColor,
    kBlendSrcAlpha,
    kBlendOneMinusSrcColor,
    kBlendDstAlpha,
    kBlendOneMinusDstAlpha,
    kBlendSrcAlphaSaturate,
    kBlendOneMinusSrcAlpha
};

enum BlendOp : uint8_t
{
    kBlendOpAdd,
    kBlendOpSub,
    kBlendOpRevSub,
    kBlendOpMin,
    kBlendOpMax,
    kBlendOpFirstLogical = 5,
    kBlendOpFirstAdvanced = 21
};

enum CompareFunction : uint8_t
{
    kFuncDisabled,
    kFuncNever,
    kFuncLess,
    kFuncEqual,
    kFuncLessEqual,
    kFuncGreater,
    kFuncNotEqual,
    kFuncGreaterEqual,
    kFuncAlways
};

enum StencilOp : uint8_t
{
    kStencilOpKeep,
    kStencilOpZero,
    kStencilOpReplace,
    kStencilOpIncrementSaturate,
    kStencilOpDecrementSaturate,
    kStencilOpInvert,
    kStencilOpIncrementWrap,
    kStencilOpDecrementWrap
};

enum CullMode : int32_t
{
    kCullUnknown = -1,
    kCullOff,
    kCullFront,
    kCullBack
};

constexpr int kMaxSupportedRenderTargets = 8;

struct GfxBlendTarget
{
    uint8_t writeMask = 15; ///< alpha, blue, green and red from bit 0 on
    BlendMode source = kBlendOne;
    BlendMode destination = kBlendZero;
    BlendMode sourceAlpha = kBlendOne;
    BlendMode destinationAlpha = kBlendZero;
    BlendOp operation = kBlendOpAdd;
    BlendOp operationAlpha = kBlendOpAdd;
    uint8_t reserved = 0;

    bool operator==(const GfxBlendTarget&) const = default;
};

struct GfxBlendState
{
    GfxBlendTarget targets[kMaxSupportedRenderTargets];
    bool separateMRTBlend = false; ///< else all targets blend like the first
    bool alphaToMask = false;
    uint8_t reserved[2] = {};

    bool operator==(const GfxBlendState&) const = default;
};
static_assert(sizeof(GfxBlendState) == 68);

struct GfxDepthState
{
    bool depthWrite = true;
    CompareFunction depthFunc = kFuncLess;

    bool operator==(const GfxDepthState&) const = default;
};

struct GfxStencilFace
{
    CompareFunction function = kFuncAlways;
    StencilOp passOp = kStencilOpKeep;
    StencilOp failOp = kStencilOpKeep;
    StencilOp depthFailOp = kStencilOpKeep;

    bool operator==(const GfxStencilFace&) const = default;
};

struct GfxStencilState
{
    bool enabled = false;
    uint8_t readMask = 255;
    uint8_t writeMask = 255;
    uint8_t reserved = 0;
    GfxStencilFace front;
    GfxStencilFace back;

    bool operator==(const GfxStencilState&) const = default;
};
static_assert(sizeof(GfxStencilState) == 12);

struct GfxRasterState
{
    CullMode cullMode = kCullBack;
    int32_t depthBias = 0;
    float slopeScaledDepthBias = 0.0F;
    bool depthClip = true;
    bool conservative = false;
    uint8_t reserved[2] = {};

    bool operator==(const GfxRasterState&) const = default;
};
static_assert(sizeof(GfxRasterState) == 16);

// The base of the devices' own state objects.
struct DeviceBlendState
{
    GfxBlendState sourceState;
};
struct DeviceDepthState
{
    GfxDepthState sourceState;
};
struct DeviceStencilState
{
    GfxStencilState sourceState;
};
struct DeviceRasterState
{
    GfxRasterState sourceState;
};
