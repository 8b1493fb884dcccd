/*
 * Finds the variant of a stage that fits a set of keywords, and remembers the answer. A lookup
 * first asks a map of earlier answers, then scans the variants for the best or the exact match,
 * and has the chosen one make its GPU program; the answer enters the map after that has succeeded.
 * The keywords of failed variants are kept in a separate list, which the scans consult to pass
 * such variants over. The map and the list have a lock each.
 */
#include "Runtime/Shaders/Programs/ShaderProgram.h"

#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

static BootConfigParameter<bool> s_StrictVariantMatching("strict-shader-variant-matching", false);

// The name and the instancing keyword are kept here because variants ask for them when they make
// their GPU programs, which may be after ForgetOwner.
ShaderProgram::ShaderProgram(ShaderType stage, Shader& owner, UsedPropertyList& usedProperties)
    : SharedObject(kMemShader)
    , m_Stage(stage)
    , m_WantsExactVariants(s_StrictVariantMatching.Get())
    , m_InstancingKeyword(owner.GetKeywordSpace().GetLocalIndex(kBuiltinKeywordInstancingOn))
    , m_Owner(&owner)
    , m_ShaderName(owner.GetName())
    , m_UsedProperties(usedProperties)
{
}

/// Commands that draw with them may still wait for the render thread.
static void Destroy(ShaderSubProgram* variant)
{
    GfxDevice* const device = GetUncheckedGfxDevice();
    if (device && variant->GetGpuProgram())
        device->DestroySubProgram(variant);
    else
        variant->Release();
}

ShaderProgram::~ShaderProgram()
{
    std::for_each(m_Variants.begin(), m_Variants.end(), &Destroy);
}

// --- Looking for variants ---

ShaderSubProgram* ShaderProgram::FindVariant(const ShaderKeywordSet& keywords, Result& result)
{
    result = kFound;
    {
        const ReadWriteSpinLock::AutoReadLock lock(m_FoundVariantsLock);
        const auto found = m_FoundVariants.find(keywords);
        if (found != m_FoundVariants.end())
            return found->second;
    }

    // The map's lock is not held during the search and the making of the program, so two threads
    // that miss together both come here; EnsureGpuProgram makes one wait for the other.
    ShaderSubProgram* const variant = m_WantsExactVariants ? FindExactVariant(keywords) : FindBestVariant(keywords);
    if (!variant)
    {
        result = m_WantsExactVariants ? kNoExactVariant : kNoUsableVariant;
        return nullptr;
    }
    if (!variant->EnsureGpuProgram())
    {
        // On the null device a missing program is no failure: the result stays kFound, though the
        // variant does not enter the map.
        if (GetGfxDeviceRendererType() != kGfxDeviceNull)
            result = kNoUsableVariant;
        return variant;
    }
    const ReadWriteSpinLock::AutoWriteLock lock(m_FoundVariantsLock);
    m_FoundVariants.insert(keywords, variant);
    return variant;
}

/// Takes the first of equally good ones.
ShaderSubProgram* ShaderProgram::FindBestVariant(const ShaderKeywordSet& keywords) const
{
    const ReadWriteSpinLock::AutoReadLock lock(m_FailedKeywordsLock);
    ShaderSubProgram* best = nullptr;
    int32_t bestScore = INT32_MIN;
    for (ShaderSubProgram* variant : m_Variants)
    {
        const int32_t score = ShaderKeywordSet::MatchScore(keywords, variant->GetKeywords());
        // A failed variant must not raise bestScore, or it would hide a weaker one that can be
        // used. With scores of 5 (failed), 3 and 3, the first 3 is taken.
        if (score > bestScore && !HasFailed(variant->GetKeywords()))
        {
            best = variant;
            bestScore = score;
        }
    }
    return best;
}

ShaderSubProgram* ShaderProgram::FindExactVariant(const ShaderKeywordSet& keywords) const
{
    const ReadWriteSpinLock::AutoReadLock lock(m_FailedKeywordsLock);
    const auto found =
        std::find_if(m_Variants.begin(), m_Variants.end(),
                     [&](const ShaderSubProgram* variant) { return variant->GetKeywords() == keywords; });
    return found == m_Variants.end() || HasFailed(keywords) ? nullptr : *found;
}

// --- Failed ones ---

/// The caller holds the lock.
bool ShaderProgram::HasFailed(const ShaderKeywordSet& keywords) const
{
    return contains(m_FailedKeywords, keywords);
}

void ShaderProgram::MarkVariantFailed(const ShaderKeywordSet& keywords)
{
    const ReadWriteSpinLock::AutoWriteLock lock(m_FailedKeywordsLock);
    if (!HasFailed(keywords))
        m_FailedKeywords.push_back(keywords);
}

bool ShaderProgram::HasFailedVariants() const
{
    const ReadWriteSpinLock::AutoReadLock lock(m_FailedKeywordsLock);
    return !m_FailedKeywords.empty() &&
           std::any_of(m_Variants.begin(), m_Variants.end(),
                       [this](const ShaderSubProgram* variant) { return HasFailed(variant->GetKeywords()); });
}

void ShaderProgram::RemoveFailedVariants()
{
    const ReadWriteSpinLock::AutoWriteLock lock(m_FailedKeywordsLock);
    // The map may point to variants that are about to be destroyed.
    m_FoundVariants.clear();
    // A partition keeps the failed pointers intact behind the good ones, where they can still be
    // destroyed; remove_if would leave unspecified values there. The failed keywords stay listed,
    // but HasFailedVariants then finds no variant that has them.
    const auto removed =
        std::partition(m_Variants.begin(), m_Variants.end(),
                       [this](const ShaderSubProgram* variant) { return !HasFailed(variant->GetKeywords()); });
    std::for_each(removed, m_Variants.end(), &Destroy);
    m_Variants.erase(removed, m_Variants.end());
}

void ShaderProgram::RebindKeywordSpace(const LocalKeywordSpace& space)
{
    // The keys have the size of the old space, while lookups will bring sets of the new one.
    // Variants and failed keywords are resized alike, since HasFailed compares them with each
    // other.
    m_FoundVariants.clear();
    for (ShaderSubProgram* variant : m_Variants)
        variant->ResizeKeywords(space);
    for (ShaderKeywordSet& keywords : m_FailedKeywords)
        keywords.ResizeToSpace(space);
}

/// The names that the devices' compilers have for their stages.
const char* ShaderProgram::GetStageName() const
{
    constexpr const char* kNames[] = {"",     "",       "all",      "all",        "all",   "all",      "all",
                                      "all",  "all",    "",         "",           "",      "",         "",
                                      "",     "vertex", "vertex",   "pixel",      "pixel", "geometry", "geometry",
                                      "hull", "domain", "vertex",   "fragment",   "all",   "vertex",   "fragment",
                                      "hull", "domain", "geometry", "raytracing", "all"};
    return m_ProgramType < std::size(kNames) ? kNames[m_ProgramType] : "";
}
