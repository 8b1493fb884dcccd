/*
 * Keeps for each shader a list of variants, each a light mode with keyword names, and draws with
 * them ahead of time. The lists are sorted and free of duplicates, which AwakeFromLoad establishes
 * after reading and AddVariant preserves, because lookups are binary searches. DescribeVariant
 * brings a caller's arguments into the form in which variants are stored and compared. Warming up
 * can be spread over several calls, with the position kept in the collection; a change to the
 * lists starts it again.
 */
#include "Runtime/Shaders/Variants/ShaderVariantCollection.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/Variants/ShaderWarmup.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(ShaderVariantCollection, "Core")

static ProfilerMarker s_WarmupShaders("ShaderVariantCollection.WarmupShaders", kProfilerLoading);

template <class TransferFunction>
void ShaderVariantCollection::VariantInfo::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(keywords, "keywords");
    transfer.Transfer(passType, "passType");
}

template <class TransferFunction>
void ShaderVariantCollection::VariantSet::Transfer(TransferFunction& transfer)
{
    transfer.TransferArray(variants);
}

template <class TransferFunction>
void ShaderVariantCollection::ShaderInfo::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(set, "variants");
}

template <class TransferFunction>
void ShaderVariantCollection::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Shaders, "m_Shaders");
}
IMPLEMENT_OBJECT_TRANSFER(ShaderVariantCollection)

void ShaderVariantCollection::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    for (auto& [shader, info] : m_Shaders)
    {
        // Stored lists may be in any order and hold repeats. std::unique drops only equal
        // neighbours, so sorting comes first.
        dynamic_array<VariantInfo>& variants = info.set.variants;
        std::sort(variants.begin(), variants.end());
        variants.erase(std::unique(variants.begin(), variants.end()), variants.end());
    }
    RestartWarmUp();
}

// --- Changes ---

bool ShaderVariantCollection::DescribeVariant(const Shader* shader, int32_t lightMode, const KeywordNames& names,
                                              VariantInfo& out)
{
    if (!shader)
    {
        LogError("NULL shader passed");
        return false;
    }
    // As an unsigned number -1 is too large as well, so this refuses both ends.
    if (uint32_t(lightMode) >= kLightModeCount)
    {
        LogError("Invalid pass type");
        return false;
    }
    const LocalKeywordSpace& space = shader->GetKeywordSpace();
    ShaderKeywordSet keywords(space, kMemTempAlloc);
    for (const core::string& name : names)
        space.Enable(core::Trim(name, " \t"), keywords);
    // Sorting makes the order of the arguments irrelevant: with both keywords declared, {"B", "
    // A"} and {"A", "B"} give one string, so variants can be compared as text.
    out = {lightMode, keywords.ToString(space, ShaderKeywordSet::kSorted)};
    return true;
}

bool ShaderVariantCollection::AddVariant(Shader* shader, int32_t lightMode, const KeywordNames& keywords)
{
    VariantInfo variant;
    if (!DescribeVariant(shader, lightMode, keywords, variant))
        return false;
    // Makes an entry for a shader that is new here. Such a shader has no variants yet, so the
    // insertion below follows and no empty entry is left.
    dynamic_array<VariantInfo>& variants = m_Shaders[shader].set.variants;
    // This is where an equal variant would be, and also where inserting a new one keeps the order.
    const auto place = std::lower_bound(variants.begin(), variants.end(), variant);
    if (place != variants.end() && *place == variant)
        return false;
    variants.insert(place, std::move(variant));
    Changed();
    return true;
}

bool ShaderVariantCollection::RemoveVariant(Shader* shader, int32_t lightMode, const KeywordNames& keywords)
{
    VariantInfo variant;
    if (!DescribeVariant(shader, lightMode, keywords, variant))
        return false;
    // A search, unlike the [] in AddVariant, adds no entry for an unknown shader.
    const auto found = m_Shaders.find(shader);
    if (found == m_Shaders.end())
        return false;
    dynamic_array<VariantInfo>& variants = found->second.set.variants;
    const auto place = std::lower_bound(variants.begin(), variants.end(), variant);
    if (place == variants.end() || *place != variant)
        return false;
    variants.erase(place);
    Changed();
    return true;
}

bool ShaderVariantCollection::ContainsVariant(Shader* shader, int32_t lightMode, const KeywordNames& keywords) const
{
    VariantInfo variant;
    if (!DescribeVariant(shader, lightMode, keywords, variant))
        return false;
    const auto found = m_Shaders.find(shader);
    return found != m_Shaders.end() &&
           std::binary_search(found->second.set.variants.begin(), found->second.set.variants.end(), variant);
}

void ShaderVariantCollection::Clear()
{
    m_Shaders.clear();
    Changed();
}

uint32_t ShaderVariantCollection::GetVariantCount() const
{
    size_t count = 0;
    for (const auto& [shader, info] : m_Shaders)
        count += info.set.variants.size();
    return uint32_t(count);
}

void ShaderVariantCollection::Changed()
{
    // The position is kept as indexes, which may point at other variants once a list has changed.
    RestartWarmUp();
    ReportObjectChanged(this);
}

// --- Making variants ready ---

void ShaderVariantCollection::RestartWarmUp()
{
    m_NextShader = m_NextVariant = m_WarmedUpVariantCount = 0;
    m_IsWarmedUp = false;
}

/// Warms up all passes that the variant is for.
static void WarmUpVariant(ShaderWarmup& warmup, Shader& shader, int32_t lightMode, core::string_ref keywordNames)
{
    const RuntimeShader* const runtime = shader.GetRuntimeShader();
    if (!runtime)
        return;
    ShaderKeywordSet keywords(kMemTempAlloc);
    // Variants are stored by keyword name, so the set is built from the shader's keyword space as
    // it is now.
    keywords.FromString(shader.GetKeywordSpace(), keywordNames);
    for (uint32_t i = 0; i < runtime->GetSubShaderCount(); ++i)
    {
        const SubShader& subShader = runtime->GetSubShader(i);
        if (subShader.GetLOD() > Shader::GetGlobalMaximumLOD())
            continue;
        for (uint32_t pass = 0; pass < subShader.GetPassCount(); ++pass)
            if (subShader.GetPass(pass).GetLightMode() == lightMode)
                warmup.Draw(shader, subShader.GetPass(pass), keywords, int32_t(i), int32_t(pass));
    }
}

void ShaderVariantCollection::WarmUp()
{
    const uint32_t count = GetVariantCount();
    // The maximum is enough for all variants, wherever earlier calls stopped. The fields are then
    // set in any case, so the collection counts as warmed up even if it is empty or the device
    // can't draw.
    WarmUpProgressively(int32_t(count));
    m_IsWarmedUp = true;
    m_WarmedUpVariantCount = count;
}

bool ShaderVariantCollection::WarmUpProgressively(int32_t maximumCount)
{
    if (m_IsWarmedUp || m_Shaders.empty())
        return true;
    if (maximumCount < 1)
        return false;
    const ProfilerMarker::AutoSample sample(s_WarmupShaders);
    ShaderWarmup warmup(*GetGfxDevice(), GetDefaultWarmupFormat());
    if (!warmup.CanDraw())
        return false;
    // Goes on where the last call stopped. With lists of 3 and 2 variants and a maximum of 4, the
    // first call draws 3 and 1 and stops at shader 1, variant 1; the next draws the last one and
    // returns true.
    for (auto entry = std::next(m_Shaders.begin(), m_NextShader); entry != m_Shaders.end(); ++entry)
    {
        Shader* const shader = entry->first;
        const dynamic_array<VariantInfo>& variants = entry->second.set.variants;
        // An entry whose shader is null is stepped over, and its variants aren't counted.
        for (; shader && m_NextVariant < variants.size(); ++m_NextVariant, ++m_WarmedUpVariantCount)
        {
            // Checked before drawing, so that the position still names the variant that comes
            // next.
            if (maximumCount-- == 0)
                return false;
            WarmUpVariant(warmup, *shader, variants[m_NextVariant].passType, variants[m_NextVariant].keywords);
        }
        ++m_NextShader;
        m_NextVariant = 0;
    }
    m_IsWarmedUp = true;
    return true;
}

// Draws the shader's whole list with the caller's format, at once, and leaves the progress of
// WarmUpProgressively as it was.
void ShaderVariantCollection::WarmUpShader(Shader* shader, const VertexFormat& format) const
{
    const auto found = m_Shaders.find(shader);
    if (!shader || found == m_Shaders.end())
        return;
    ShaderWarmup warmup(*GetGfxDevice(), format);
    if (warmup.CanDraw())
        for (const VariantInfo& variant : found->second.set.variants)
            WarmUpVariant(warmup, *shader, variant.passType, variant.keywords);
}
