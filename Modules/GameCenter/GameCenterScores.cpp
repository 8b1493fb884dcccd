/*
 * Reports scores and loads them for scripts, either the top score of a leaderboard or a range of
 * ranks for a leaderboard object. Loaded scores become an array of ScoreData and go to the script
 * directly, while the callbacks for reports and leaderboard objects follow through the queue. A
 * leaderboard object holds a heap-allocated handle to its loading flag and gives it back through
 * GcLeaderboard_Dispose. The pending answer shares the flag, so it may come after that.
 */
#include "Modules/GameCenter/GameCenter.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"

#include <atomic>

using Host::GameKit;
using Host::GamePlayer;
using Host::GameScore;
using Host::ScoreList;
using Host::ScoreRequest;

namespace
{
/// The layout in which scripts read a score.
struct ScoreData
{
    ScriptingStringPtr leaderboard;
    // The score's value in two halves of 32 bits. 5000000000 gives valueHigh 1 and valueLow
    // 705032704, for 1 * 4294967296 + 705032704 is the value again.
    uint32_t valueLow;
    int32_t valueHigh;
    int32_t date;
    ScriptingStringPtr formattedValue;
    ScriptingStringPtr playerID;
    int32_t rank;
};

// Serves array elements as well as a struct on the stack, so references are stored in the way that
// array elements need.
void Fill(ScoreData& data, const GameScore& score)
{
    StoreScriptingReference(&data.leaderboard, ToScriptingStringOrNull(score.leaderboard));
    data.valueLow = uint32_t(score.value);
    data.valueHigh = int32_t(score.value >> 32);
    data.date = int32_t(score.date);
    StoreScriptingReference(&data.formattedValue, ToScriptingStringOrNull(score.formattedValue));
    // The same identifier that scripts get as userID in a user's profile, so scores can be matched
    // with users.
    StoreScriptingReference(&data.playerID, ToScriptingStringOrNull(score.player.teamPlayerID));
    data.rank = score.rank;
}

ScriptingArrayPtr ToScriptingArray(const std::vector<GameScore>& scores)
{
    const ScriptingArrayPtr array = scripting_array_new(
        FindScriptingClass(kGameCenterAssembly, kGameCenterNamespace, "GcScoreData"), scores.size());
    for (size_t i = 0; i < scores.size(); ++i)
        Fill(GetScriptingArrayElements<ScoreData>(array)[i], scores[i]);
    return array;
}

void ReportScore(int64_t value, const core::string& leaderboard, ScriptingObjectPtr callback)
{
    GameKit* kit = GameKit::Get();
    if (!kit)
        return;
    const auto done = [callback = KeptScriptObject(callback)](const std::string& error)
    {
        // Success is worked out now, so the queued call needn't keep the error text.
        const auto addArguments = [callback, isReported = error.empty()](ScriptingArguments& arguments)
        {
            arguments.AddObject(callback.Get());
            arguments.AddInt(isReported);
        };
        QueueGameCenterCall("ScoreCallbackWrapper", addArguments);
    };
    kit->ReportScore(leaderboard.c_str(), value, done);
}

// Logs a failure and gives an empty list, so LoadTopScore can answer without a separate case for
// errors.
std::vector<GameScore> TakeScores(const ScoreList& list, const std::string& error)
{
    if (error.empty())
        return list.scores;
    PrintfConsole("Failed to load scores %s\n", error.c_str());
    return {};
}

/// The best of all times.
void LoadTopScore(const core::string& leaderboard, ScriptingObjectPtr callback)
{
    GameKit* kit = GameKit::Get();
    if (!kit)
        return;
    const auto answer = [callback = KeptScriptObject(callback)](const ScoreList& list, const std::string& error)
    {
        const std::vector<GameScore> scores = TakeScores(list, error);
        // May refer to locals because the script is called directly, before this answer returns,
        // and not through the queue.
        const auto addArguments = [&](ScriptingArguments& arguments)
        {
            arguments.AddObject(callback.Get());
            arguments.AddArray(ToScriptingArray(scores));
        };
        CallGameCenterPlatform("ScoreLoaderCallbackWrapper", addArguments);
    };
    // Everything but the leaderboard keeps the defaults of ScoreRequest; the default count of 1
    // makes this the top score.
    kit->LoadScores({.leaderboard = leaderboard.c_str()}, answer);
}

// --- Leaderboards that scripts hold ---

/// Whether its scores are on their way. A script's leaderboard holds the address of one, and so does the answer.
using IsLoading = std::shared_ptr<std::atomic<bool>>;

void TellLeaderboard(ScriptingObjectPtr leaderboard, const ScoreList& list)
{
    // An answer can arrive when scripts have stopped, and then there is nothing left to call.
    if (!IsScriptingRuntimeRunning())
        return;
    // The answer may come on a thread that the scripting runtime doesn't know, so the thread is
    // attached until this function ends.
    ScopedThreadAttach attach;
    const auto call = [leaderboard](const char* method, auto addArgument)
    {
        ScriptingInvocation invocation(leaderboard, method);
        addArgument(invocation);
        invocation.InvokeChecked();
    };
    call("SetScores", [&](ScriptingInvocation& scores) { scores.AddArray(ToScriptingArray(list.scores)); });
    // Declared outside the lambda so that its address holds through the invocation, and zeroed so
    // that its references start as null.
    ScoreData own = {};
    if (list.ofLocalPlayer)
    {
        Fill(own, *list.ofLocalPlayer);
        call("SetLocalScore", [&](ScriptingInvocation& score) { score.AddStruct(&own); });
    }
    call("SetMaxRange", [&](ScriptingInvocation& range) { range.AddInt(int32_t(list.maximumRange)); });
    call("SetTitle", [&](ScriptingInvocation& title) { title.AddString(list.title.c_str()); });
}

// Needs a GameKit, which StartLoadingLeaderboard has checked. On success the leaderboard is filled
// before the callback is queued, so the callback finds the scores in place.
void LoadLeaderboard(const ScoreRequest& request, const IsLoading& isLoading, const KeptScriptObject& leaderboard,
                     const KeptScriptObject& callback)
{
    *isLoading = true;
    GameKit::Get()->LoadScores(request,
                               [=](const ScoreList& list, const std::string& error)
                               {
                                   *isLoading = false;
                                   // Called only for its log line. The result is dropped, as
                                   // TellLeaderboard reads the list itself.
                                   TakeScores(list, error);
                                   if (error.empty())
                                       TellLeaderboard(leaderboard.Get(), list);
                                   QueueGameCenterCall(
                                       "LeaderboardCallbackWrapper",
                                       [callback, isLoaded = error.empty()](ScriptingArguments& arguments)
                                       {
                                           arguments.AddObject(callback.Get());
                                           arguments.AddInt(isLoaded);
                                       });
                               });
}

IsLoading* StartLoadingLeaderboard(ScriptingObjectPtr leaderboard, ScriptingArrayPtr userIDs,
                                   const core::string& identifier, int32_t firstRank, int32_t count,
                                   int32_t playerScope, int32_t timeScope, ScriptingObjectPtr callback)
{
    // Made even without a GameKit, so the script gets a handle in each case; the flag then just
    // stays false.
    const auto isLoading = std::make_shared<std::atomic<bool>>(false);
    const KeptScriptObject keptLeaderboard(leaderboard), keptCallback(callback);
    ScoreRequest request = {.leaderboard = identifier.c_str(),
                            .playerScope = playerScope,
                            .timeScope = timeScope,
                            .firstRank = firstRank,
                            .count = count};
    GameKit* kit = GameKit::Get();
    // Null user IDs mean that there is nobody to look up, so the scores can be requested at once.
    if (kit && !userIDs)
        LoadLeaderboard(request, isLoading, keptLeaderboard, keptCallback);
    else if (kit)
        kit->LoadPlayers(ToGameKitTexts(userIDs),
                         [=](const std::vector<GamePlayer>& players, const std::string& error) mutable
                         {
                             // Fills in the lambda's own copy of the request, which is why the
                             // lambda is mutable. If the lookup fails, players stays unset and the
                             // scores are loaded all the same.
                             if (error.empty())
                                 request.players = players;
                             else
                                 PrintfConsole("Failed to init leaderboard with player ids %s\n", error.c_str());
                             LoadLeaderboard(request, isLoading, keptLeaderboard, keptCallback);
                         });
    // The script owns this shared pointer and a pending answer owns another, so deleting one
    // leaves the flag alive for the other.
    return new IsLoading(isLoading);
}
} // namespace

void BindGameCenterScores()
{
    BindInternalCall<&ReportScore>(GAME_CENTER_PLATFORM "InternalReportScore");
    BindInternalCall<&LoadTopScore>(GAME_CENTER_PLATFORM "InternalLoadScores");
    BindInternalCall(GAME_CENTER_PLATFORM "Internal_ShowLeaderboardUI",
                     [] { ShowGameCenterDialog({.kind = Host::GameDialog::kLeaderboards}); });
    BindInternalCall(GAME_CENTER_PLATFORM "ShowSpecificLeaderboardUI",
                     [](const core::string& leaderboard, int32_t timeScope)
                     {
                         ShowGameCenterDialog({.kind = Host::GameDialog::kLeaderboards,
                                               .leaderboard = leaderboard.c_str(),
                                               .timeScope = timeScope});
                     });

// A macro, because only a literal can be joined with the method name that follows it.
#define LEADERBOARD "QuarnEngine.SocialPlatforms.GameCenter.GcLeaderboard::"
    BindInternalCall<&StartLoadingLeaderboard>(LEADERBOARD "GcLeaderboard_LoadScores");
    // The handle points to a shared pointer, which points to the flag, hence two stars. A null
    // handle counts as not loading.
    BindInternalCall(LEADERBOARD "GcLeaderboard_Loading",
                     [](IsLoading* isLoading) { return isLoading && **isLoading; });
    BindInternalCall(LEADERBOARD "GcLeaderboard_Dispose", [](IsLoading* isLoading) { delete isLoading; });
#undef LEADERBOARD
}
