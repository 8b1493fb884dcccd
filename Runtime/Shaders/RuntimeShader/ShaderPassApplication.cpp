/*
 * Turns a pass, a set of keywords and property values into what the device draws with next.
 * ApplyPass fills in the indices, hands grab passes to the grab functions and sends normal ones to
 * ApplyNormalPass, which translates the keywords into the owner's, picks variants, and gives
 * programs, values and states to the device. The choice can change the pass: variants that fail
 * are marked and removed in m_State, unless other threads may be drawing with them. Where a
 * variant is missing or the shader is unsupported, a replacement pass lends its variants. The rest
 * computes hashes that describe layouts and state values for materials.
 */
#include "Runtime/Core/Format.h"
#include "Runtime/Core/Hash.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/GrabPass.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <optional>

// Drawing with a pass: variants for the keywords, values for their parameters, fixed-function states.

namespace
{
FastPropertyName s_PerMaterial("QuarnPerMaterial");

/// Translates `keywords` of the shader that draws into those of the pass, which may be another shader's.
ShaderKeywordSet GetKeywordsForOwner(const ShaderPass& pass, const ShaderPassArguments& arguments)
{
    const ShaderKeywordSet& keywords = arguments.keywords;
    const Shader* const owner = pass.GetOwner();
    ShaderKeywordSet result(kMemTempAlloc);
    // Both sets number keywords alike when the pass is the drawing shader's own, or when the
    // caller has already passed keywords of the owner's space; then the bits can be copied.
    if (owner == arguments.shader || (owner && keywords.IsBoundTo(owner->GetKeywordSpace())))
    {
        result.Assign(keywords, kMemTempAlloc);
        result.Resize(pass.GetKeywordMask().GetBitCount());
    }
    else
    {
        // A borrowed pass starts with no keywords and gets those that the remap carries over. For
        // example, a keyword may be number 3 in the drawing shader and number 7 in the owner.
        // Without a remap the set stays empty.
        result.Resize(pass.GetKeywordMask().GetBitCount());
        const RuntimeShader* const runtimeShader = arguments.shader ? arguments.shader->GetRuntimeShader() : nullptr;
        const KeywordRemap* const remap =
            runtimeShader ? runtimeShader->GetKeywordRemap(arguments.subShaderIndex, arguments.passIndex) : nullptr;
        if (remap)
            remap->Apply(keywords, result);
    }
    // Keywords that the programs don't know must not influence the choice of variants or the
    // layout hash.
    result.And(pass.GetKeywordMask());
    return result;
}

/// The pass's keywords whose state its programs learn as numbers.
ShaderKeywordSet GetDynamicKeywords(const ShaderPass& pass)
{
    ShaderKeywordSet result(kMemTempAlloc);
    if (const Shader* const owner = pass.GetOwner())
    {
        result.Assign(owner->GetKeywordSpace().GetDynamicKeywords(), kMemTempAlloc);
        result.And(pass.GetKeywordMask());
    }
    return result;
}

void SetKeywordProperties(const ShaderPass& pass, const ShaderKeywordSet& dynamicKeywords,
                          const ShaderKeywordSet& keywords, ShaderPropertySheet& sheet)
{
    const dynamic_array<core::string>& names = pass.GetOwner()->GetKeywordSpace().GetNames();
    // A disabled keyword is written too, as 0 against 1 for an enabled one, so a value of that
    // name already in the sheet can't stand in for it.
    for (const uint16_t keyword : dynamicKeywords)
        sheet.SetInt(FastPropertyName(names[keyword].c_str()), keywords.IsEnabled(keyword));
}

void LogMissingVariant(const ShaderPass& pass, const ShaderPassArguments& arguments, const ShaderProgram& program,
                       const ShaderKeywordSet& keywords)
{
    const Shader* const owner = pass.GetOwner();
    const char* const name = arguments.shader ? arguments.shader->GetName() : program.GetShaderName().c_str();
    const core::string names =
        owner ? keywords.ToString(owner->GetKeywordSpace(), ShaderKeywordSet::kInSpaceOrder) : core::string();
    const core::string realShader =
        owner == arguments.shader ? core::string() : core::Format(" (real shader %s)", program.GetShaderName().c_str());
    LogError("Shader %s%s, subshader %d, pass %d, stage %s: variant %s not found.", name, realShader.c_str(),
             arguments.subShaderIndex, arguments.passIndex, program.GetStageName(),
             names.empty() ? "<no keywords>" : names.c_str());
}
} // namespace

void RenderStateOverride::ApplyTo(ShaderState::DeviceStates& inoutStates, int32_t& inoutStencilRef) const
{
    if (mask & kBlend)
        inoutStates.blend = states.blend;
    if (mask & kRaster)
        inoutStates.raster = states.raster;
    if (mask & kDepth)
        inoutStates.depth = states.depth;
    if (mask & kStencil)
    {
        inoutStates.stencil = states.stencil;
        inoutStencilRef = stencilRef;
    }
}

// --- Choosing variants ---

/// Takes the best variant of each stage. When one fails the choice is made again, without its keywords.
ShaderPass::Resolution ShaderPass::ResolveVariants(const ShaderPassArguments& arguments,
                                                   const ShaderKeywordSet& keywords, ShaderVariants& variants)
{
    constexpr int kMostAttempts = 10;
    ShaderKeywordSet asked(keywords, kMemTempAlloc);
    // Dynamic keywords reach the programs as numbers, through SetKeywordProperties, so they take
    // no part in the choice.
    asked.AndNot(GetDynamicKeywords(*this));
    Resolution resolution = kFailed;
    for (int attempt = 0; attempt < kMostAttempts; ++attempt)
    {
        const ShaderSubProgram* failed = nullptr;
        resolution = FindVariants(arguments, asked, variants, failed);
        if (resolution != kFailed && attempt == 0)
            return resolution;
        if (failed)
        {
            m_State.MarkVariantsFailed(asked, failed->GetKeywords());
            continue;
        }
        // After a failure, a choice isn't final while failed variants are still there: they are
        // removed and the next attempt chooses afresh. With one bad variant, attempt 0 marks it,
        // attempt 1 gets through and removes it, and attempt 2 finds nothing more to remove and
        // stops.
        if (!m_State.HasFailedVariants())
            break;
        if (g_GfxThreadingMode >= kGfxThreadingModeLegacyJobs) // others draw with them
        {
            LogWarning("ShaderProgram is unsupported, but because jobified rendering is enabled the ShaderProgram can "
                       "not be removed.");
            break;
        }
        // Other stages may just have chosen a variant that is removed here.
        m_State.RemoveFailedVariants();
        std::fill(std::begin(variants), std::end(variants), nullptr);
        // If this was the last attempt, the emptied variants must not pass for resolved ones.
        resolution = kFailed;
    }
    // Only reached when the first attempt has failed. A kMissing from a later attempt ends as
    // kFailed too, and the shader is put down as having errors.
    if (resolution == kResolved && m_State.IsSupported())
        return kResolved;
    if (arguments.shader)
        Shader::AddShaderWithErrors(*arguments.shader);
    return kFailed;
}

/// Returns kFailed with the variant that has, or with none when a stage has nothing left.
ShaderPass::Resolution ShaderPass::FindVariants(const ShaderPassArguments& arguments, const ShaderKeywordSet& keywords,
                                                ShaderVariants& variants, const ShaderSubProgram*& outFailed) const
{
    Resolution resolution = kResolved;
    std::fill(std::begin(variants), std::end(variants), nullptr);
    for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
    {
        ShaderProgram* const program = m_State.GetProgram(ShaderType(stage));
        if (!program)
            continue;
        ShaderProgram::Result result;
        ShaderSubProgram* const variant = program->FindVariant(keywords, result);
        if (result == ShaderProgram::kNoUsableVariant)
        {
            outFailed = variant;
            std::fill(std::begin(variants), std::end(variants), nullptr);
            return kFailed;
        }
        variants[stage] = variant;
        // The search goes on, so that a missing variant in another stage is logged as well. If a
        // later stage has no usable one, kFailed wins.
        if (result == ShaderProgram::kNoExactVariant)
        {
            LogMissingVariant(*this, arguments, *program, keywords);
            resolution = kMissing;
        }
    }
    // Programs for OpenGL hold all stages, in the place of the vertex stage.
    const ShaderSubProgram* const fragment = variants[kShaderFragment];
    // A linked program in the fragment stage's place, with nothing in the vertex stage's, can't be
    // drawn with, so a replacement must be used.
    const bool isLoneFragment = !variants[kShaderVertex] && fragment && fragment->GetGpuProgram() &&
                                fragment->GetGpuProgram()->GetKind() == GpuProgram::kLinkedGLSL;
    return isLoneFragment ? kMissing : resolution;
}

// --- Drawing ---

uint32_t ShaderPass::ApplyPass(const ShaderPassArguments& given)
{
    GetGfxDevice()->AddSetPassCallStat();
    // A copy, because the -1 indices are replaced by actual ones, which the keyword remap and the
    // messages need.
    ShaderPassArguments arguments = given;
    if (arguments.shader)
        arguments.shader->ResolvePassIndices(arguments.subShaderIndex, arguments.passIndex);
    ShaderVariants variants = {};
    if (m_Type == kPassTypeGrab && arguments.grabRecords)
        ApplyPreparedGrabPass(*this, *arguments.grabRecords, arguments.globalProperties.sheet);
    else if (m_Type == kPassTypeGrab)
        ApplyGrabPassImmediate(*this, arguments.globalProperties.sheet);
    // A grab pass only copies the screen: it leaves its caller with no programs to draw with,
    // though the grab has been done.
    const uint32_t channels = m_Type == kPassTypeNormal ? ApplyNormalPass(arguments, variants) : kCannotBeApplied;
    if (arguments.outVariants)
        std::copy(std::begin(variants), std::end(variants), *arguments.outVariants);
    return channels;
}

// How it goes on depends on the resolution. With a missing variant, the replacement gives both
// variants and state. With variants found but an unsupported shader, it gives the variants alone
// and the pass keeps its own state. With kFailed, the replacement gives both if the shader is
// unsupported by then; otherwise nothing is set on the device.
uint32_t ShaderPass::ApplyNormalPass(const ShaderPassArguments& arguments, ShaderVariants& variants)
{
    const ShaderKeywordSet keywords = GetKeywordsForOwner(*this, arguments);
    const Resolution resolution = ResolveVariants(arguments, keywords, variants);

    const ShaderPropertySheet* properties = &arguments.properties;
    std::optional<ShaderPropertySheet> propertiesWithKeywords;
    const ShaderKeywordSet dynamicKeywords = GetDynamicKeywords(*this);
    if (resolution == kResolved && !dynamicKeywords.IsEmpty())
    {
        propertiesWithKeywords.emplace(kMemTempAlloc);
        // The caller's sheet must stay unchanged, so the keyword numbers go into a copy, which has
        // to live until the states are applied.
        propertiesWithKeywords->CopyPropertiesFrom(arguments.properties);
        SetKeywordProperties(*this, dynamicKeywords, keywords, *propertiesWithKeywords);
        properties = &*propertiesWithKeywords;
    }

    const ShaderState* state = &m_State;
    if (resolution == kMissing || (arguments.shader && !arguments.shader->IsSupported()))
    {
        ShaderPass* const replacement = arguments.replacement ? arguments.replacement : GetErrorPass();
        if (replacement && replacement != this)
        {
            replacement->ResolveAsReplacement(arguments, variants);
            if (resolution != kResolved)
                state = &replacement->m_State;
        }
    }
    else if (resolution == kFailed)
    {
        return kCannotBeApplied;
    }

    GfxDevice& device = *GetGfxDevice();
    const PropertyValueSources sources = {properties, &arguments.globalProperties.sheet, &device.GetBuiltinParams()};
    SetPrograms(device, variants, sources);
    state->Apply(device, arguments, sources);
    return variants[kShaderVertex] ? variants[kShaderVertex]->GetVertexInputs().channels : kCannotBeApplied;
}

ShaderPass* ShaderPass::GetErrorPass()
{
    const Shader* const shader = Shader::GetErrorShaderIfLoaded();
    return shader && shader->GetPassCount() != 0 ? &shader->GetRuntimeShader()->GetActiveSubShader().GetPass(0)
                                                 : nullptr;
}

/// Leaves the variants as they are when it has none that work.
void ShaderPass::ResolveAsReplacement(const ShaderPassArguments& replaced, ShaderVariants& variants)
{
    ShaderKeywordSet keywords(kMemTempAlloc);
    keywords.Resize(m_KeywordMask.GetBitCount());
    // The stored remaps are for borrowed passes; a replacement can be of another shader
    // altogether, so keywords are matched by their names. Without either shader, no keyword is on.
    if (replaced.shader && m_Owner)
        ShaderKeywordSet::MapByName(replaced.shader->GetKeywordSpace(), m_Owner->GetKeywordSpace(), replaced.keywords,
                                    keywords);
    keywords.And(m_KeywordMask);

    ShaderPassArguments arguments = replaced;
    // Failures from here on are put down to the replacement's shader, not the one being drawn.
    arguments.shader = m_Owner;
    arguments.subShaderIndex = arguments.passIndex = 0;
    ShaderVariants own;
    if (ResolveVariants(arguments, keywords, own) == kResolved)
        std::copy(std::begin(own), std::end(own), variants);
    else
        LogStringOnce(core::Format("An error occurred with the replacement pass \"%s\" from the shader \"%s\". The "
                                   "built-in corresponding shader pass has been used as a fallback.\n",
                                   m_Name.c_str(), m_Owner ? m_Owner->GetName() : ""),
                      kError);
}

void ShaderPass::SetPrograms(GfxDevice& device, const ShaderVariants& variants, const PropertyValueSources& sources)
{
    const GpuProgram* programs[kShaderTypeCount] = {};
    const GpuProgramParameters* parameters[kShaderTypeCount] = {};
    for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
        if (variants[stage] && variants[stage]->GetGpuProgram())
        {
            programs[stage] = variants[stage]->GetGpuProgram();
            parameters[stage] = programs[stage]->GetParameters();
        }
    device.SetShadersMainThread(programs, parameters, sources.first, sources.second);
    device.ResetTransformChangedFlags();
}

void ShaderState::Apply(GfxDevice& device, const ShaderPassArguments& arguments,
                        const PropertyValueSources& sources) const
{
    const DeviceStates* const made = m_IsPropertyDependent ? nullptr : GetDeviceStates(arguments.stateKey);
    // A copy, because an override must not change the prepared states that other draws use.
    DeviceStates states = made ? *made : ResolveDeviceStates(device, sources);
    int32_t stencilRef = GetStencilRef(sources);
    if (arguments.stateOverride)
        arguments.stateOverride->ApplyTo(states, stencilRef);
    device.SetBlendState(states.blend);
    device.SetDepthState(states.depth);
    device.SetRasterState(states.raster);
    // With setsStencilState off, the stencil state on the device stays as it is and only the
    // reference changes.
    if (arguments.globalProperties.setsStencilState)
        device.SetStencilState(states.stencil, stencilRef);
    else
        device.SetStencilRefValue(stencilRef);
}

// --- For materials ---

void ShaderPass::ComputeLayoutHashes(const ShaderPassArguments& arguments, uint32_t& outLayout,
                                     uint32_t& outPerMaterialLayout) const
{
    ShaderKeywordSet keywords = GetKeywordsForOwner(*this, arguments);
    dynamic_array<uint8_t> layout(kMemTempAlloc), perMaterialLayout(kMemTempAlloc);
    const auto append = [](dynamic_array<uint8_t>& bytes, const auto& value)
    {
        const auto* const begin = reinterpret_cast<const uint8_t*>(&value);
        bytes.insert(bytes.end(), begin, begin + sizeof(value));
    };
    // The pass's own address goes in, so this hash means something for this pass and this run
    // only; it must not be stored.
    append(layout, this);
    append(layout, keywords.Hash());
    append(layout, arguments.properties.GetLayoutHash());
    for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
    {
        ShaderProgram* const program = m_State.GetProgram(ShaderType(stage));
        // The result isn't needed: a stage without a variant adds nothing, and no message is
        // logged.
        ShaderProgram::Result result;
        const ShaderSubProgram* const variant = program ? program->FindVariant(keywords, result) : nullptr;
        if (!variant || !variant->GetGpuProgram())
            continue;
        append(layout, variant);
        for (const GpuProgramParameters::ConstantBufferParameter& buffer :
             variant->GetGpuProgram()->GetParameters()->m_ConstantBuffers)
            if (buffer.name == s_PerMaterial)
            {
                // Neither the pass nor the variant goes in here, so different passes can share
                // this hash. For example, two that each have one stage with the buffer, holding
                // one value of the same name at index 16, agree for materials of equal layout.
                for (const GpuProgramParameters::ValueParameter& value : buffer.values.values)
                {
                    append(perMaterialLayout, value.name);
                    append(perMaterialLayout, value.index);
                }
                append(perMaterialLayout, arguments.properties.GetLayoutHash());
            }
    }
    // Values that the fixed-function state reads from the material count as well, not just the
    // places of its properties.
    m_State.AppendPropertyValues(arguments.properties, layout);
    outLayout = core::HashBytes(layout.data(), layout.size());
    outPerMaterialLayout =
        perMaterialLayout.empty() ? 0 : core::HashBytes(perMaterialLayout.data(), perMaterialLayout.size());
}

bool ShaderPass::UsesWeldInstancing(const ShaderKeywordSet& keywords) const
{
    // The keywords must be of the owner's space. Without an owner their numbers can't be
    // interpreted, and the answer is false.
    return m_Owner && m_Owner->GetKeywordSpace().IsGlobalKeywordEnabled(kBuiltinKeywordWeldInstancingOn, keywords);
}

uint32_t ComputePropertyValuesHash(const dynamic_array<FastPropertyName>& names, const PropertyValueSources& sources)
{
    // ShaderDeviceWorkQueue makes states with key 0 when a shader is made, so a shader whose
    // states read no properties finds those.
    if (names.empty())
        return 0;
    dynamic_array<uint32_t> values(kMemTempAlloc);
    values.reserve(names.size() * 2);
    for (const FastPropertyName name : names)
    {
        values.push_back(uint32_t(name.index)); // shaders that share a pass have other lists
        // The bits are hashed as they are: float 1 gives 0x3F800000 and integer 1 gives 1, so
        // equal numbers of different types count as different values.
        PropertyValueRef value = sources.Find(name, kShaderPropFloat);
        if (value.source == PropertyValueRef::kNotFound)
            value = sources.Find(name, kShaderPropInt);
        values.push_back(*static_cast<const uint32_t*>(value.data));
    }
    // Each name gives two words: 3 names make 6 values, or 24 bytes. Their order counts, so hashes
    // can be compared only between lists in the same order.
    return core::HashBytes(values.data(), values.size() * sizeof(uint32_t));
}
