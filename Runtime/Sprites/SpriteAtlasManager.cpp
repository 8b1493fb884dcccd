/*
 * Matches sprites with atlases by their tags and lets scripts supply the atlases that are missing.
 * A lookup gathers the atlases listed under the sprite's tags; when it finds none, the sprite goes
 * onto the waiting list of each tag and the tag onto the list of requests. The update in each
 * frame sends those requests, and registering an atlas binds it to the sprites that wait for its
 * tag. Atlases and sprites are held as instance IDs and resolved anew before use, so one that is
 * gone shows up as null.
 */
#include "Runtime/Sprites/SpriteAtlasManager.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

#include <algorithm>
#include <utility>

static StaticObject<SpriteAtlasManager> s_Manager(kMemSpriteAtlas);

SpriteAtlasManager& GetSpriteAtlasManager()
{
    return *s_Manager;
}

SpriteAtlasManager::SpriteAtlasManager()
{
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_SpriteAtlasManagerUpdate, [] { s_Manager->Update(); });
}

SpriteAtlasManager::~SpriteAtlasManager()
{
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_SpriteAtlasManagerUpdate, nullptr);
}

SpriteAtlasManager::NoRequestsScope::NoRequestsScope()
{
    s_Manager->m_RequestsEnabled = false;
}

SpriteAtlasManager::NoRequestsScope::~NoRequestsScope()
{
    s_Manager->m_RequestsEnabled = true;
}

void SpriteAtlasManager::Update()
{
    if (std::exchange(m_NeedsCleanup, false))
        PurgeDeadAtlases();
    if (m_HasPendingRequests)
        SendAtlasRequests();
}

/// False when it is there already.
template <class T>
static bool InsertSorted(dynamic_array<T>& values, const T& value)
{
    // The first place whose value isn't smaller: in {3, 7}, a 5 goes before the 7, while another 7
    // finds itself and is refused.
    const auto place = std::lower_bound(values.begin(), values.end(), value);
    if (place != values.end() && *place == value)
        return false;
    values.insert(place, value);
    return true;
}

// --- Who fits whom ---

SpriteAtlas* SpriteAtlasManager::FindAtlasForSprite(Sprite& sprite)
{
    // Sorted and without duplicates, so an atlas listed under two tags of the sprite counts once
    // and raises no warning.
    InstanceIDs candidates(kMemTempAlloc);
    for (const core::string& tag : sprite.GetAtlasTags())
    {
        const auto found = m_AtlasesByTag.find(tag);
        if (found == m_AtlasesByTag.end())
            continue;
        for (const int32_t atlasID : InstanceIDs(found->second)) // a copy: looking for one may load others
        {
            // An ID that no longer leads to an atlas is only noted here; it stays in the map until
            // Update purges it.
            if (static_cast<SpriteAtlas*>(PPtr<SpriteAtlas>(atlasID)))
                InsertSorted(candidates, atlasID);
            else
                m_NeedsCleanup = true;
        }
    }
    if (candidates.empty())
    {
        QueueAtlasRequest(sprite);
        return nullptr;
    }
    if (candidates.size() > 1)
    {
        core::string tags(kMemTempAlloc);
        for (const int32_t atlasID : candidates)
            (tags += PPtr<SpriteAtlas>(atlasID)->GetTag()) += ',';
        // The text goes in as an argument of %s, since a percent sign in a name would otherwise be
        // read as a format.
        LogWarning("%s", core::FormatIndexed("Sprite {0} matches more than one atlases ({1}). Default to first atlas.",
                                             sprite.GetName(), tags)
                             .c_str());
    }
    return PPtr<SpriteAtlas>(candidates[0]);
}

void SpriteAtlasManager::Register(PPtr<SpriteAtlas> reference)
{
    SpriteAtlas* const atlas = reference;
    if (!atlas)
        return;
    const core::string tag = atlas->GetTag();
    // Comes before any binding, so that a lookup made from there already finds this atlas.
    // Registering twice leaves one entry.
    InsertSorted(m_AtlasesByTag[tag], reference.GetInstanceID());

    const auto findSprite = [](int32_t spriteID) { return dynamic_object_cast<Sprite>(Object::FindLoaded(spriteID)); };
    if (m_PendingSpritesByTag.contains(tag))
    {
        // Scripts that hear of it may load further sprites.
        for (const int32_t spriteID : InstanceIDs(m_PendingSpritesByTag[tag]))
            if (Sprite* sprite = findSprite(spriteID))
                sprite->SetAtlas(reference);
        // The tag is looked up again because the map may have changed while sprites were bound.
        // Living sprites stay on the list, so a later atlas of the same tag reaches them too.
        erase_if(m_PendingSpritesByTag[tag], [&](int32_t spriteID) { return !findSprite(spriteID); });
    }
    // Those that never had to wait may have lost their atlas since.
    InstanceIDs abandoned(kMemTempAlloc);
    // First the IDs are collected, then the sprites are bound: binding may run scripts that
    // destroy some of them, and findSprite gives null for these.
    for (const Sprite* sprite : FindAllObjects<Sprite>())
        if (contains(sprite->GetAtlasTags(), tag) && !sprite->GetAtlas())
            abandoned.push_back(sprite->GetInstanceID());
    for (const int32_t spriteID : abandoned)
        if (Sprite* sprite = findSprite(spriteID))
            sprite->SetAtlas(reference);
    if (!IsScriptingRuntimeRunning())
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().SpriteAtlasManager_PostRegisteredAtlas);
    if (!invocation.method)
        return;
    invocation.AddObject(GetOrCreateScriptingWrapper(reference));
    invocation.logExceptions = false;
    ScriptingExceptionPtr exception = nullptr;
    invocation.Invoke(&exception);
    if (exception)
        LogScriptingException(exception, 0,
                              "Sprite Atlas : Exception triggering SpriteAtlasManager.onAtlasRegistered callback.");
}

void SpriteAtlasManager::PurgeDeadAtlases()
{
    for (auto entry = m_AtlasesByTag.begin(); entry != m_AtlasesByTag.end();)
    {
        erase_if(entry->second, [](int32_t atlasID) { return !static_cast<SpriteAtlas*>(PPtr<SpriteAtlas>(atlasID)); });
        // A tag whose last atlas is gone leaves the map; erase gives the next entry, as the erased
        // iterator can't be advanced.
        entry = entry->second.empty() ? m_AtlasesByTag.erase(entry) : std::next(entry);
    }
}

// --- Asking scripts ---

void SpriteAtlasManager::QueueAtlasRequest(const Sprite& sprite)
{
    // The sprite isn't remembered as waiting either, but Register still reaches it when it goes
    // through all loaded sprites without an atlas.
    if (!m_RequestsEnabled)
        return;
    for (const core::string& tag : sprite.GetAtlasTags())
    {
        InsertSorted(m_PendingSpritesByTag[tag], sprite.GetInstanceID());
        if (!contains(m_RequestedTags, tag))
            m_RequestedTags.push_back(tag);
        m_HasPendingRequests = true;
    }
}

enum AtlasAnswer
{
    kAtlasWillCome,
    kAtlasFailed, ///< with an exception
    kNobodyListens
};

static AtlasAnswer RequestAtlas(const core::string& tag)
{
    ScriptingExceptionPtr exception = nullptr;
    bool isTaken = false;
    if (IsScriptingRuntimeRunning())
    {
        ScriptingInvocation invocation(GetCoreScriptingClasses().SpriteAtlasManager_RequestAtlas);
        invocation.AddString(tag);
        invocation.logExceptions = false;
        isTaken = invocation.method && invocation.InvokeBoolean(&exception);
    }
    if (exception)
    {
        LogScriptingException(exception, 0,
                              "Sprite Atlas : Exception triggering SpriteAtlasManager.atlasRequested callback.");
        return kAtlasFailed;
    }
    if (isTaken)
        return kAtlasWillCome;
    LogWarning(
        "%s",
        core::FormatIndexed("SpriteAtlasManager.atlasRequested wasn't listened to while {0} requested.", tag).c_str());
    return kNobodyListens;
}

/// Requests that fail, or that nobody hears, are sent again with the next new one.
void SpriteAtlasManager::SendAtlasRequests()
{
    std::sort(m_RequestedTags.begin(), m_RequestedTags.end());
    dynamic_array<core::string> failed(kMemSpriteAtlas);
    size_t askedCount = 0;
    for (; askedCount < m_RequestedTags.size(); ++askedCount) // scripts may bring new ones while they are asked
    {
        // A copy, as the array may grow and move while scripts are asked.
        const core::string tag = m_RequestedTags[askedCount];
        const AtlasAnswer answer = RequestAtlas(tag);
        if (answer == kNobodyListens)
            break;
        if (answer == kAtlasFailed)
            failed.push_back(tag);
    }
    // Say A is taken, B throws and nobody listens at C: two were asked, so A and B go, C stays and
    // B is put back behind it. A tag queued again during the loop was still in the list then, so
    // none is there twice.
    m_RequestedTags.erase(m_RequestedTags.begin(), m_RequestedTags.begin() + askedCount);
    m_RequestedTags.insert(m_RequestedTags.end(), failed.begin(), failed.end());
    m_HasPendingRequests = false;
}
