/*
 * Carries achievements and their descriptions between GameKit and scripts. A script's call starts
 * a GameKit request whose answer holds on to the script's callback. The answer turns what came
 * into scripting strings, structs or arrays, and the callback goes through QueueGameCenterCall, to
 * run in a later player loop step. Descriptions and their images are handed over directly before
 * that. Progress reports pass through one shared, locked record of known achievements, which must
 * have been loaded from GameKit before it can tell whether a report brings anything new.
 */
#include "Modules/GameCenter/GameCenter.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <map>

using Host::Achievement;
using Host::AchievementDescription;
using Host::GameKit;

namespace
{
// --- Descriptions ---

/// The layout in which scripts read an achievement's description.
struct AchievementDescriptionData
{
    // Order and types have to match the struct that SetAchievementDescription takes, for the data
    // is passed as it lies in memory.
    ScriptingStringPtr identifier;
    ScriptingStringPtr title;
    ScriptingObjectPtr image;
    ScriptingStringPtr achievedDescription;
    ScriptingStringPtr unachievedDescription;
    int32_t isHidden;
    int32_t points;
};

void TellDescription(const AchievementDescription& description, int32_t index)
{
    // It is declared outside the lambda because AddStruct gets its address, which must still hold
    // when the script is called.
    AchievementDescriptionData data; // on the stack, where the collector sees the strings
    CallGameCenterPlatform("SetAchievementDescription",
                           [&](ScriptingArguments& arguments)
                           {
                               data = {ToScriptingStringOrNull(description.identifier),
                                       ToScriptingStringOrNull(description.title),
                                       nullptr, // comes later
                                       ToScriptingStringOrNull(description.achievedDescription),
                                       ToScriptingStringOrNull(description.unachievedDescription),
                                       description.isHidden,
                                       description.maximumPoints};
                               arguments.AddStruct(&data);
                               arguments.AddInt(index);
                           });
}

void TellDescriptions(const std::vector<AchievementDescription>& descriptions, const std::function<void()>& done)
{
    // Scripts hear the count before any index; indices 0 to count - 1 follow.
    CallGameCenterPlatform("ClearAchievementDescriptions",
                           [&](ScriptingArguments& arguments) { arguments.AddInt(descriptions.size()); });
    // An empty list leads to no image request, so nothing further down would call done.
    if (descriptions.empty())
        return done();
    // Starts at the full count before the first request, so an early answer can't bring it to zero
    // too soon. With three descriptions the answers make it 2, 1 and 0, and the last one calls
    // done. Being atomic, it reaches zero just once even if answers come on different threads.
    const auto missingImages = std::make_shared<std::atomic<size_t>>(descriptions.size());
    for (size_t i = 0; i < descriptions.size(); ++i)
    {
        TellDescription(descriptions[i], int32_t(i));
        // Copies what it needs, for the answer may come after this function has returned.
        const auto tellImage = [=](const Host::GameImage& image, const std::string& error)
        {
            const auto addArguments = [&](ScriptingArguments& arguments)
            {
                arguments.AddObject(CreateGameCenterTexture(image));
                arguments.AddInt(int32_t(i));
            };
            if (error.empty())
                CallGameCenterPlatform("SetAchievementDescriptionImage", addArguments);
            // Failed images count too, or a single failure would keep the script waiting for its
            // callback.
            if (--*missingImages == 0)
                done();
        };
        GameKit::Get()->LoadAchievementImage(descriptions[i].identifier, tellImage);
    }
}

void LoadAchievementDescriptions(ScriptingObjectPtr callback)
{
    GameKit* kit = GameKit::Get();
    if (!kit)
        return;
    // The callback is wrapped because it has to last until the queued call runs, when this stack
    // frame is long gone.
    const auto done = [callback = KeptScriptObject(callback)]
    {
        QueueGameCenterCall("TriggerAchievementDescriptionCallback",
                            [callback](ScriptingArguments& arguments) { arguments.AddObject(callback.Get()); });
    };
    kit->LoadAchievementDescriptions(
        [done](const std::vector<AchievementDescription>& descriptions, const std::string& error)
        {
            if (error.empty())
                return TellDescriptions(descriptions, done);
            PrintfConsole("Failed to load achievement descriptions %s\n", error.c_str());
            // Both this call and the callback go into the queue, which runs the oldest first, so
            // the script has been told of zero descriptions by the time its callback runs.
            QueueGameCenterCall("ClearAchievementDescriptions",
                                [](ScriptingArguments& arguments) { arguments.AddInt(0); });
            done();
        });
}

// --- Achievements. What is known of them saves reports that would change nothing. ---

class KnownAchievements
{
public:
    // Locks before clearing, so that no other thread finds the list empty between clear and Add.
    // Add then locks m_Mutex again on the same thread, so Mutex has to allow that; a plain
    // std::mutex would not.
    void Replace(const std::vector<Achievement>& achievements)
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Achievements.clear();
        Add(achievements);
    }

    /// Adds to what is known already.
    void Add(const std::vector<Achievement>& achievements)
    {
        Mutex::AutoLock lock(m_Mutex);
        m_AreLoaded = true;
        // Given entries win over known ones with the same identifier; the others stay.
        for (const Achievement& achievement : achievements)
            m_Achievements[achievement.identifier] = achievement;
    }

    /// Forgets all of them, or one that the player hasn't reached after all.
    void Forget()
    {
        // m_AreLoaded stays true: after a reset the empty map is all there is to know, and the
        // next report needs no new load.
        Mutex::AutoLock lock(m_Mutex);
        m_Achievements.clear();
    }
    void Forget(const std::string& identifier)
    {
        Mutex::AutoLock lock(m_Mutex);
        // The whole entry goes, so the next report of this achievement counts as new whatever its
        // percentage.
        m_Achievements.erase(identifier);
    }

    bool AreLoaded() const
    {
        Mutex::AutoLock lock(m_Mutex);
        return m_AreLoaded;
    }

    /// The achievement to report. Nothing when the player has come as far before.
    std::optional<Achievement> Advance(const std::string& identifier, double percent, bool showBanner)
    {
        Mutex::AutoLock lock(m_Mutex);
        // Finds or makes the entry in one step. A new one is reported at any percentage, even 0.
        // With 50 known, a report of 50 gives nothing and 60 goes on; with 100 known, even 120
        // gives nothing.
        const auto [entry, isNew] = m_Achievements.try_emplace(identifier);
        Achievement& achievement = entry->second;
        if (!isNew && (achievement.percentComplete >= 100 || achievement.percentComplete >= percent))
            return std::nullopt;
        achievement.identifier = identifier;
        // Recorded before GameKit has answered, so the same report made again meanwhile is
        // dropped. If the report fails, the entry has to be forgotten, as ReportIfAdvanced does.
        achievement.percentComplete = percent;
        achievement.showsCompletionBanner = showBanner;
        // This is a copy, for the entry may change as soon as the lock is released.
        return achievement;
    }

private:
    mutable Mutex m_Mutex;
    std::map<std::string, Achievement> m_Achievements;
    // Set by the first Add and not taken back by Forget.
    bool m_AreLoaded = false;
};
KnownAchievements& GetKnownAchievements()
{
    static KnownAchievements& s_Known = *new KnownAchievements; // answers may come at the very end
    return s_Known;
}
// False until a script sets it. It is read when a report is made, so a change applies to later
// reports only.
std::atomic<bool> s_ShowsCompletionBanner;

/// The layout in which scripts read an achievement.
struct AchievementData
{
    ScriptingStringPtr identifier;
    double percentCompleted;
    int32_t isCompleted;
    int32_t isHidden;
    int32_t lastReported;
};

ScriptingArrayPtr ToScriptingArray(const std::vector<Achievement>& achievements)
{
    const ScriptingArrayPtr array = scripting_array_new(
        FindScriptingClass(kGameCenterAssembly, kGameCenterNamespace, "GcAchievementData"), achievements.size());
    auto* data = GetScriptingArrayElements<AchievementData>(array);
    for (const Achievement& achievement : achievements)
    {
        // The field lies in a scripting array, not on the stack, so the reference goes through
        // StoreScriptingReference instead of a plain assignment.
        StoreScriptingReference(&data->identifier, ToScriptingStringOrNull(achievement.identifier));
        data->percentCompleted = achievement.percentComplete;
        data->isCompleted = achievement.isCompleted;
        data->isHidden = achievement.isHidden;
        data->lastReported = int32_t(achievement.lastReported);
        ++data;
    }
    return array;
}

void LoadAchievements(ScriptingObjectPtr callback)
{
    GameKit* kit = GameKit::Get();
    if (!kit)
        return;
    kit->LoadAchievements(
        [callback = KeptScriptObject(callback)](const std::vector<Achievement>& achievements, const std::string& error)
        {
            // A failed load leaves the known achievements as they were, while the script gets an
            // empty array.
            if (error.empty())
                GetKnownAchievements().Replace(achievements);
            else
                PrintfConsole("Failed to load achievements %s\n", error.c_str());
            // The list is copied into the queued call, which runs after this answer and its
            // reference are over.
            QueueGameCenterCall("AchievementCallbackWrapper",
                                [callback, loaded = error.empty() ? achievements : std::vector<Achievement>()](
                                    ScriptingArguments& arguments)
                                {
                                    arguments.AddObject(callback.Get());
                                    arguments.AddArray(ToScriptingArray(loaded));
                                });
        });
}

using Reported = std::function<void(bool isReported)>;

// Needs a GameKit and loaded achievements; ReportProgress sees to both. When there is no advance,
// reported gets false at once and GameKit isn't asked.
void ReportIfAdvanced(const std::string& identifier, double percent, const Reported& reported)
{
    if (const auto achievement = GetKnownAchievements().Advance(identifier, percent, s_ShowsCompletionBanner))
        GameKit::Get()->ReportAchievement(*achievement,
                                          [=](const std::string& error)
                                          {
                                              if (!error.empty())
                                                  GetKnownAchievements().Forget(identifier);
                                              reported(error.empty());
                                          });
    else
        reported(false);
}

void ReportProgress(const core::string& identifier, double percent, ScriptingObjectPtr callback)
{
    GameKit* kit = GameKit::Get();
    if (!kit)
        return;
    const Reported reported = [callback = KeptScriptObject(callback)](bool isReported)
    {
        QueueGameCenterCall("ProgressCallbackWrapper",
                            [callback, isReported](ScriptingArguments& arguments)
                            {
                                arguments.AddObject(callback.Get());
                                arguments.AddInt(isReported);
                            });
    };
    // Copied so that the lambda below has its own text while the load is under way.
    const std::string name = identifier.c_str();
    if (GetKnownAchievements().AreLoaded())
        return ReportIfAdvanced(name, percent, reported);
    // The first report has to learn what GameKit knows. If that fails, the record stays unloaded
    // and the next report tries again.
    kit->LoadAchievements(
        [=](const std::vector<Achievement>& achievements, const std::string& error)
        {
            if (!error.empty())
                return reported(false);
            // Add, not Replace: when two reports have both waited for a load, the first may have
            // recorded a new achievement that the second's list doesn't contain.
            GetKnownAchievements().Add(achievements);
            ReportIfAdvanced(name, percent, reported);
        });
}

void ResetAllAchievements()
{
    if (GameKit* kit = GameKit::Get())
        kit->ResetAchievements(
            [](const std::string& error)
            {
                // Only a reset that succeeded clears the record, so a failed one doesn't lead to
                // reports that would change nothing.
                if (error.empty())
                    GetKnownAchievements().Forget();
                QueueGameCenterCall("TriggerResetAchievementCallback",
                                    [isReset = error.empty()](ScriptingArguments& arguments)
                                    { arguments.AddInt(isReset); });
            });
}
} // namespace

void BindGameCenterAchievements()
{
    BindInternalCall<&LoadAchievementDescriptions>(GAME_CENTER_PLATFORM "InternalLoadAchievementDescriptions");
    BindInternalCall<&LoadAchievements>(GAME_CENTER_PLATFORM "InternalLoadAchievements");
    BindInternalCall<&ReportProgress>(GAME_CENTER_PLATFORM "InternalReportProgress");
    BindInternalCall<&ResetAllAchievements>(GAME_CENTER_PLATFORM "ResetAllAchievements");
    BindInternalCall(GAME_CENTER_PLATFORM "ShowDefaultAchievementBanner",
                     [](bool isShown) { s_ShowsCompletionBanner = isShown; });
    BindInternalCall(GAME_CENTER_PLATFORM "Internal_ShowAchievementsUI",
                     [] { ShowGameCenterDialog({.kind = Host::GameDialog::kAchievements}); });
}
