#pragma once

#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/State/GLBarriers.h"
#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"

#include <cstring>
#include <map>

class GlslGpuProgramGLES;
class GpuProgramParameters;

// The state objects: descriptions with OpenGL's own words for them.

struct BlendStateGLES : DeviceBlendState
{
    struct Target
    {
        GLenum factors[4];   ///< source and destination of the colour, then of the alpha
        GLenum equations[2]; ///< of the colour and of the alpha. 0: the device lacks it, and nothing is set.
        bool operator==(const Target&) const = default;
    };
    Target targets[kMaxSupportedRenderTargets];
    bool isBlending;
};

struct DepthStateGLES : DeviceDepthState
{
    GLenum function;
};

struct StencilStateGLES : DeviceStencilState
{
    struct Face
    {
        GLenum function;
        GLenum failOp;
        GLenum depthFailOp;
        GLenum passOp;
    };
    Face front;
    Face back;
};

struct RasterStateGLES : DeviceRasterState
{
};

/// Settings that the device adds to every raster state.
struct RasterOverrides
{
    float depthBias = 0.0F;
    float slopeDepthBias = 0.0F;
    CullMode cullMode = kCullUnknown; ///< none, unless it is known
};

/// The textures and samplers of the units, and the state objects, with which the device draws. It compares before it
/// calls OpenGL, so that setting the same again costs next to nothing:
///
///     const BlendStateGLES* state = cache.CreateBlendState(description);
///     cache.SetBlendState(state, targets);
///     cache.SetTextureUnit(texture->name, texture->target, unit);
///
/// State objects live as long as the cache. It belongs to the device, and to its thread.
class RenderStateCacheGLES
{
public:
    /// Stands for the texture's own parameters.
    static constexpr uint32_t kNoSamplerKey = 0xFFFFFFFF;

    explicit RenderStateCacheGLES(GLApi& api);
    RenderStateCacheGLES(const RenderStateCacheGLES&) = delete;

    GLApi& GetApi() const { return m_Api; }

    /// Forgets what is set, and gives the current context the state that the engine begins with. Call it after others
    /// have used OpenGL. After a switch of contexts, GLContextRecords does it.
    void ResetTextureUnitCache(GLContextRecord& context);

    // Texture units

    /// The sampler key has the filter mode in bits 0 and 1, the wrap modes U, V and W from bit 2 on, two bits each, and
    /// the anisotropy as a power of two from bit 9 on.
    void SetTextureUnit(GLuint texture, GLenum target, uint32_t unit, uint32_t samplerKey = kNoSamplerKey);
    void DeleteSamplerObjects();

    // State objects. The same description always gives the same object.

    const BlendStateGLES* CreateBlendState(const GfxBlendState& desc);
    const DepthStateGLES* CreateDepthState(const GfxDepthState& desc);
    const StencilStateGLES* CreateStencilState(const GfxStencilState& desc);
    const RasterStateGLES* CreateRasterState(const GfxRasterState& desc);

    // `targets` are those that the next draw goes to. Where they have no colours or no depth, none are written.

    void SetBlendState(const DeviceBlendState* state, const RenderTargetSetup& targets);
    void SetDepthState(const DeviceDepthState* state, const RenderTargetSetup& targets);
    /// Applies the same states to other targets, which may have what those before lacked.
    void SetTargets(const RenderTargetSetup& targets);
    void SetStencilState(const DeviceStencilState* state, uint32_t reference);
    void SetRasterState(const DeviceRasterState* state, const RasterOverrides& overrides);

    /// The state that was set last, without the overrides. Set it again when they change.
    const RasterStateGLES* GetRasterState() const { return m_RequestedRasterState; }

    /// Clears only reach what may be written. Between these two calls, everything that `clearFlags` names may be
    /// written.
    void BeginClear(uint32_t clearFlags);
    void EndClear();

    // Whether draws into sRGB targets convert their colours. Where the capabilities say so, this stays off without such
    // targets.

    void SetSRGBWrite(bool isRequested);
    bool GetSRGBWrite() const;
    /// Sets whether the targets are render textures, none of which is sRGB.
    void SetLinearTargets(bool areLinear);

    GLBarriers barriers;

    // The device's settings for the next draw. A reset clears the program and the scissor.
    GlslGpuProgramGLES* program = nullptr;
    GpuProgramParameters* programParams = nullptr;
    RectInt viewport;
    RectInt scissorRect;
    bool isScissorEnabled = false;

private:
    struct CompareBytes
    {
        template <class T>
        bool operator()(const T& a, const T& b) const
        {
            return memcmp(&a, &b, sizeof(T)) < 0;
        }
    };
    template <class State>
    using StateMap = std::map<decltype(State::sourceState), State, CompareBytes>;

    GLuint GetSampler(GLenum target, uint32_t key);
    bool HasSeparateTargets() const;
    void ApplyWriteMasks();
    void ApplyBlendTarget(const BlendStateGLES::Target& target);
    void ApplyBlendTarget(uint32_t index, const BlendStateGLES::Target& target);
    void ApplySRGBWrite();

    GLApi& m_Api;

    GLuint m_Samplers[4096] = {}; // by their key

    StateMap<BlendStateGLES> m_BlendStates;
    StateMap<DepthStateGLES> m_DepthStates;
    StateMap<StencilStateGLES> m_StencilStates;
    StateMap<RasterStateGLES> m_RasterStates;

    // The present state
    const BlendStateGLES* m_BlendState = nullptr;
    bool m_WritesColors = true;                       // the targets have some
    uint8_t m_WriteMasks[kMaxSupportedRenderTargets]; // as OpenGL has them, and the blending of each target
    BlendStateGLES::Target m_BlendTargets[kMaxSupportedRenderTargets];
    const DepthStateGLES* m_DepthState = nullptr;
    const DepthStateGLES* m_RequestedDepthState = nullptr;
    const StencilStateGLES* m_StencilState = nullptr; // null: all is written
    GfxRasterState m_RasterState;                     // with the overrides
    const RasterStateGLES* m_RequestedRasterState = nullptr;
    uint32_t m_ClearFlags = 0; // between BeginClear and EndClear
    bool m_IsSRGBWriteRequested = false;
    bool m_HasLinearTargets = false;

    const DepthStateGLES* m_NoDepth;
};
