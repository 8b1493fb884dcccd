/*
 * Builds passes from their stored form and tells whether the device can draw with them. Create
 * gives a grab pass only a name, tags and a texture, with no owner; a normal pass gets its state
 * first, then its device states, and its programs last. The keyword masks are numbered in the
 * owner's keyword space, so they must be resized together with the programs' keywords when that
 * space grows.
 */
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/ShaderDeviceWorkQueue.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderPlatform.h"

#include <algorithm>

ShaderPass::ShaderPass(MemLabelId label, ShaderPassType type, Shader* owner)
    : SharedObject(label), m_Type(type), m_Owner(owner)
{
}

ShaderPass* ShaderPass::Create(const SerializedPass& source, int32_t index, Shader& owner)
{
    const MemLabelId label = owner.GetMemoryLabel();
    if (source.m_Type == kPassTypeGrab)
    {
        ShaderPass* pass = NewWithLabel<ShaderPass>(label, label, kPassTypeGrab, nullptr);
        pass->m_Name = source.m_Name;
        pass->m_Tags = source.m_Tags.tags;
        if (!source.m_TextureName.empty())
            pass->m_GrabTexture.SetName(source.m_TextureName.c_str());
        return pass;
    }
    if (source.m_Type != kPassTypeNormal)
        return nullptr;

    const SerializedShaderState& state = source.m_State;
    if (!GetGraphicsCaps().m_HasDeferred && state.m_Tags.tags.Get(kShaderTagLightMode) == kShaderTagDeferred)
        return nullptr;

    ShaderPass* pass = NewWithLabel<ShaderPass>(label, label, kPassTypeNormal, &owner);
    pass->m_Name = state.m_Name.empty() ? core::Format("<Unnamed Pass %i>", index) : state.m_Name;
    pass->m_Tags = state.m_Tags.tags;
    // A lit pass that names no light mode counts as vertex-lit; without the tag,
    // UpdateLightModeAndFlags would give it kLightModeAlways.
    if (state.lighting && !pass->m_Tags.Contains(kShaderTagLightMode))
        pass->m_Tags.Set(kShaderTagLightMode, kShaderTagVertex);
    pass->m_HasInstancingVariant = source.m_HasInstancingVariant;
    pass->m_HasProceduralInstancingVariant = source.m_HasProceduralInstancingVariant;
    pass->m_State.Init(state);
    // ShaderState::Apply looks up the stencil reference for each draw, so its property counts as
    // used even when no program reads it.
    pass->m_UsedProperties.Add(pass->m_State.m_StencilRef.name);
    ShaderDeviceWorkQueue::CreateDeviceStates(pass->m_State);
    pass->CreatePrograms(source);
    return pass;
}

void ShaderPass::CreatePrograms(const SerializedPass& source)
{
    const uint32_t platform = GetShaderPlatform(GetGfxDeviceRendererType());
    const LocalKeywordSpace& space = m_Owner->GetKeywordSpace();
    m_KeywordMask.BindToSpace(space);
    for (ShaderKeywordSet& mask : m_StageKeywordMasks)
        mask.BindToSpace(space);

    for (uint32_t i = 0; i < kShaderTypeCount; ++i)
    {
        // Bit i stands for stage i: a mask of binary 101 has stored programs for stages 0 and 2.
        if ((source.m_ProgramMask >> i & 1) == 0)
            continue;
        const ShaderType stage = ShaderType(i);
        const SerializedProgram& stored = source.m_Programs[i];
        const bool isFolded = IsStageFoldedIntoVertexProgram(platform, stage);
        m_KeywordMask.Or(stored.m_KeywordStateMask);
        // The vertex program also contains a folded stage, so that stage's keywords must select
        // among vertex variants, and it gets no program of its own.
        m_StageKeywordMasks[isFolded ? kShaderVertex : stage].Or(stored.m_KeywordStateMask);
        if (isFolded)
            continue;
        ShaderProgram* program = ShaderProgram::Create(stored, stage, *m_Owner, m_UsedProperties);
        m_State.InstallProgram(stage, program);
        // Gives up the reference from Create; the state holds the program from here on.
        program->Release();
    }
}

bool ShaderPass::HasName(core::string_ref name) const
{
    return core::EqualsIgnoringCase(name, m_Name);
}

void ShaderPass::ForgetOwner()
{
    m_Owner = nullptr;
    for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
        if (ShaderProgram* program = m_State.GetProgram(ShaderType(stage)))
            program->ForgetOwner();
}

void ShaderPass::RebindKeywordSpace()
{
    // Needs an owner, so it is not for grab passes, nor for passes after ForgetOwner.
    const LocalKeywordSpace& space = m_Owner->GetKeywordSpace();
    m_KeywordMask.ResizeToSpace(space);
    for (ShaderKeywordSet& mask : m_StageKeywordMasks)
        mask.ResizeToSpace(space);
    m_State.RebindKeywordSpace(space);
}

void ShaderPass::UpdateLightModeAndFlags()
{
    m_LightMode = kLightModeAlways;
    if (m_Tags.Contains(kShaderTagLightMode))
    {
        const auto mode =
            std::find(std::begin(kLightModeTags), std::end(kLightModeTags), m_Tags.Get(kShaderTagLightMode));
        // The position in kLightModeTags is the light mode's number, so the table must keep the
        // order of ShaderLightMode. A tag value that the table lacks gives
        // kLightModeNeverExecuted, not kLightModeAlways.
        m_LightMode = mode == std::end(kLightModeTags) ? kLightModeNeverExecuted
                                                       : ShaderLightMode(mode - std::begin(kLightModeTags));
    }

    // The word may stand anywhere in the tag's value, in any case, so one value can name several
    // options.
    const auto says = [this](ShaderTag tag, const char* word)
    { return core::FindCaseInsensitive(GetShaderTagName(m_Tags.Get(tag)), word) != core::string_ref::npos; };
    m_Flags = 0;
    if (says(kShaderTagRequireOptions, "SOFTVEGETATION"))
        m_Flags |= kSoftVegetation;
    if (says(kShaderTagPassFlags, "ONLYDIRECTIONAL"))
        m_Flags |= kOnlyDirectional;
}

bool ShaderPass::IsSupported(const char* shaderName) const
{
    if (m_Type == kPassTypeGrab)
        return true;
    if (m_State.GetProgram(kShaderRayTracing))
    {
        if (!GetGraphicsCaps().m_HasRayTracing)
            return false;
        for (uint32_t stage = kShaderVertex; stage < kShaderRayTracing; ++stage)
            if (m_State.GetProgram(ShaderType(stage)))
            {
                PrintfConsole("WARNING: Shader ");
                PrintfConsole(
                    "Unsupported: '%s' - Pass '%s' has incompatible shader stages with ray tracing shaders.\n",
                    shaderName, m_Name.c_str());
                return false;
            }
    }
    else if (!m_State.GetProgram(kShaderVertex) ||
             (!m_State.GetProgram(kShaderFragment) &&
              !IsStageFoldedIntoVertexProgram(GetShaderPlatform(GetGfxDeviceRendererType()), kShaderFragment)))
    {
        // A vertex program is needed, and a fragment program too unless the platform folds that
        // stage into the vertex program.
        return false;
    }
    return m_State.IsSupported();
}
