/*
 * Builds the pass list of one subshader from its stored form, then works out what those passes can
 * render. CreatePasses makes the subshader's own passes and queues the borrowed ones, and Finish
 * puts these in place once their shaders can be asked. RemoveUnsupportedPasses then refreshes the
 * light modes that UpdateRenderPathInfo turns into render path bits. An entry of m_Passes stands
 * for one reference on its pass, so code that adds or drops an entry must balance it. m_LightModes
 * and m_ShadowCasterPass store indices into m_Passes and go stale when that list shifts.
 */
#include "Runtime/Shaders/RuntimeShader/SubShader.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/RuntimeShader/RenderQueue.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

// The copy shares the pass objects instead of cloning them, hence the AddRef on each. Pending
// uses, batching, render queue and render path bits start from their defaults.
SubShader::SubShader(const SubShader& source)
    : m_Passes(source.m_Passes)
    , m_LightModes(source.m_LightModes)
    , m_Tags(source.m_Tags)
    , m_LOD(source.m_LOD)
    , m_CastsShadows(source.m_CastsShadows)
    , m_ShadowCasterPass(source.m_ShadowCasterPass)
{
    for (const PassEntry& entry : m_Passes)
        entry.pass->AddRef();
}

SubShader::~SubShader()
{
    for (const PassEntry& entry : m_Passes)
        entry.pass->Release();
}

// The lookup stores a tag once, with the lowest pass index that has it, so the first match is the
// answer.
int32_t SubShader::FindPass(int32_t lightModeTag) const
{
    const auto found = std::find_if(m_LightModes.begin(), m_LightModes.end(),
                                    [=](const LightModeEntry& entry) { return entry.tag == lightModeTag; });
    return found == m_LightModes.end() ? -1 : found->pass;
}

void SubShader::CreatePasses(const SerializedSubShader& source, Shader& owner)
{
    m_Passes.reserve(source.m_Passes.size());
    for (uint32_t i = 0; i < source.m_Passes.size(); ++i)
    {
        // The position counts the passes made so far, not the stored ones. For First, Use, Last,
        // Use the two entries are {1, 1} and {3, 2}. A pass for which Create returns null takes up
        // no position.
        if (source.m_Passes[i].m_Type == kPassTypeUse)
            m_PendingUses.push_back({i, GetPassCount()});
        else if (ShaderPass* pass = ShaderPass::Create(source.m_Passes[i], int32_t(i), owner))
            m_Passes.push_back({pass});
    }
}

bool SubShader::Finish(const SerializedSubShader& source, Shader& owner, RuntimeShader& runtimeShader)
{
    // Positions were noted before anything was inserted, so later ones must move by what earlier
    // uses added. With own passes First and Last and uses at 1 and 2, the first goes in at 1 and
    // the second at 2 + 1 = 3, after Last.
    uint32_t inserted = 0;
    for (const PendingUse& use : m_PendingUses)
    {
        core::string_ref shaderName;
        core::string_ref passName;
        Shader* shader = nullptr;
        if (Shader::SplitUsePassName(source.m_Passes[use.storedPass].m_UseName, shaderName, passName))
            shader = owner.FindShaderForDependency(shaderName);
        if (!shader || !shader->GetRuntimeShader())
            return false;

        // The remap leads from the owner's keywords to the lender's, so the owner takes in the
        // lender's names first.
        owner.MergeKeywords(shader->GetKeywordSpace().GetNames());
        dynamic_array<PassEntry> passes(kMemTempAlloc);
        // The name is looked up in all of the lender's subshaders, so one use can bring in several
        // passes.
        for (uint32_t i = 0; i < shader->GetRuntimeShader()->GetSubShaderCount(); ++i)
            for (const PassEntry& entry : shader->GetRuntimeShader()->GetSubShader(i).m_Passes)
                if (entry.pass->HasName(passName))
                    passes.push_back(entry);
        if (passes.empty())
            return false;

        runtimeShader.RemapBorrowedPasses(passes, owner, *shader);
        // References are taken only after the checks that can fail, so an early return leaves none
        // behind. The temporary array holds bare pointers and releases nothing when it goes.
        for (const PassEntry& entry : passes)
            entry.pass->AddRef();
        m_Passes.insert(m_Passes.begin() + use.position + inserted, passes.begin(), passes.end());
        inserted += uint32_t(passes.size());
    }
    m_PendingUses.clear_dealloc();
    m_Tags.SetAll(source.m_Tags.tags);
    m_LOD = source.m_LOD;
    // Must follow the insertions, which shift the indices that the lookup stores.
    BuildLightModeLookup();
    return true;
}

void SubShader::BuildLightModeLookup()
{
    m_LightModes.clear();
    // A pass without a LightMode tag is treated as SRPDefaultUnlit.
    const auto getTag = [](const PassEntry& entry)
    { return entry.pass->GetTags().Get(kShaderTagLightMode, kShaderTagSRPDefaultUnlit); };
    // When no pass has a known tag, the lookup stays empty and no warnings are logged.
    if (std::none_of(m_Passes.begin(), m_Passes.end(), [=](const PassEntry& entry) { return getTag(entry) > 0; }))
        return;

    for (uint32_t i = 0; i < GetPassCount(); ++i)
    {
        const int32_t tag = getTag(m_Passes[i]);
        if (tag <= 0)
            SubmitLogFormat(kWarning | kNoStackTrace, 0, "", 0, "Pass '%s' has unknown LightMode\n",
                            m_Passes[i].pass->GetName().c_str());
        else if (FindPass(tag) == -1)
            m_LightModes.push_back({tag, int32_t(i)});
    }
}

// kPathGroupCount means that the mode belongs to no group. Shifting a path mask by it tests a bit
// that is never set there.
static RenderPathGroup GetRenderPathGroup(ShaderLightMode mode)
{
    switch (mode)
    {
    case kLightModeVertex:
        return kPathGroupVertexLit;
    case kLightModeVertexLM:
    case kLightModeVertexLMRGBM:
        return kPathGroupVertexLM;
    case kLightModeForwardBase:
    case kLightModeForwardAdd:
        return kPathGroupForward;
    case kLightModeDeferred:
        return kPathGroupDeferred;
    case kLightModeMotionVectors:
        return kPathGroupMotionVectors;
    default:
        return kPathGroupCount;
    }
}

// The following passes move down by one, so a loop that removes must look at the same index again.
void SubShader::RemovePass(uint32_t index)
{
    m_Passes[index].pass->Release();
    m_Passes.erase(m_Passes.begin() + index);
}

bool SubShader::RemoveUnsupportedPasses(const char* shaderName)
{
    const uint32_t oldCount = GetPassCount();
    uint32_t removedModes = 0;
    uint32_t removedPaths = 0;
    for (uint32_t i = 0; i < GetPassCount();)
    {
        ShaderPass& pass = GetPass(i);
        // The light mode read below depends on this refresh, and the passes that stay need it for
        // the second loop too.
        pass.UpdateLightModeAndFlags();
        if (pass.IsSupported(shaderName))
        {
            ++i;
            continue;
        }
        const ShaderLightMode mode = pass.GetLightMode();
        // Losing an untagged or vertex lit pass gives up the whole subshader, even if its other
        // passes would work.
        if (!pass.GetTags().Contains(kShaderTagLightMode) || mode == kLightModeVertex || mode == kLightModeVertexLM ||
            mode == kLightModeVertexLMRGBM)
            return false;
        // Passes of these two modes go alone. An unsupported SRPDefaultUnlit pass does not pull
        // down a supported one.
        if (mode != kLightModeNeverExecuted && mode != kLightModeSRPDefaultUnlit)
            removedModes |= 1 << mode;
        if (const RenderPathGroup path = GetRenderPathGroup(mode); path != kPathGroupCount)
            removedPaths |= 1 << path;
        RemovePass(i);
    }

    // If a rendering path lacks one of its passes, the others go as well.
    for (uint32_t i = 0; removedModes != 0 && i < GetPassCount();)
    {
        // Losing ForwardBase also removes ForwardAdd through their common path bit, while
        // ShadowCaster stays. Modes with a path set a bit in removedModes as well, so testing that
        // mask in the loop condition is enough.
        const ShaderLightMode mode = GetPass(i).GetLightMode();
        if ((removedModes >> mode & 1) || (removedPaths >> GetRenderPathGroup(mode) & 1))
            RemovePass(i);
        else
            ++i;
    }
    if (GetPassCount() != oldCount)
    {
        BuildLightModeLookup();
        m_ShadowCasterPass = FindPass(kShaderTagShadowCaster);
    }
    // A grab pass that is left alone draws nothing, so it does not count as a usable subshader.
    return GetPassCount() > 1 || (GetPassCount() == 1 && GetPass(0).GetType() != kPassTypeGrab);
}

void SubShader::UpdateRenderPathInfo(const Shader* shader)
{
    m_RenderPaths = 0;
    m_HasForwardAddShadows = false;
    m_HasScreenShadows = false;
    bool hasAlwaysPass = false;
    bool receivesScreenShadows = false;
    for (const PassEntry& entry : m_Passes)
    {
        const ShaderPass& pass = *entry.pass;
        const ShaderLightMode mode = pass.GetLightMode();
        // Light modes outside the render path groups add no bit here.
        if (const RenderPathGroup path = GetRenderPathGroup(mode); path != kPathGroupCount)
            m_RenderPaths |= 1 << path;
        if (mode == kLightModeForwardBase)
        {
            m_IsForwardBaseOnlyDirectional |= (pass.GetFlags() & ShaderPass::kOnlyDirectional) != 0;
        }
        else if (mode == kLightModeForwardAdd)
        {
            m_HasForwardAdd = true;
            m_HasForwardAddShadows |=
                pass.GetState().UsesShadowKeywords() || pass.GetTags().Contains(kShaderTagShadowSupport);
        }
        else if (mode == kLightModeAlways || mode == kLightModeVertex)
        {
            hasAlwaysPass |= mode == kLightModeAlways;
            // A borrowed pass can outlive the shader that made it. Its owner is then null and
            // there is no keyword space to ask.
            if (pass.GetType() == kPassTypeNormal && pass.GetOwner())
                receivesScreenShadows = pass.GetOwner()->GetKeywordSpace().IsGlobalKeywordEnabled(
                    kBuiltinKeywordShadowsScreen, pass.GetKeywordMask());
        }
    }
    // Taken before the fallback below, so passes that are merely Always give the subshader both
    // path bits without setting this flag.
    m_IsVertexLitOrForward = (m_RenderPaths & (1 << kPathGroupVertexLit | 1 << kPathGroupForward)) != 0;
    if (hasAlwaysPass && m_RenderPaths == 0)
        m_RenderPaths = 1 << kPathGroupVertexLit | 1 << kPathGroupForward;

    m_ShadowCasterPass = FindPass(kShaderTagShadowCaster);
    // A vertex lit or Always pass that reads screen shadows, together with a shadow caster, makes
    // the subshader eligible for the forward path although it has no forward pass.
    if (m_ShadowCasterPass != -1 && receivesScreenShadows)
    {
        m_RenderPaths |= 1 << kPathGroupForward;
        m_HasScreenShadows = true;
        m_IsVertexLitOrForward = true;
    }
    if (m_Tags.Get(kShaderTagForceNoShadowCasting) == kShaderTagTrue)
        m_CastsShadows = false;
    // The default of -1 lets RuntimeShader::GetSubShaderRenderQueue tell a missing queue from a
    // real one.
    m_RenderQueue = GetRenderQueueFromTags(m_Tags, -1, shader);
}
