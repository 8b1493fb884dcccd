#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

// A game with friends, achievements and leaderboards. It writes down what the player tells it.

using namespace QuarnEngine;

namespace
{
#define GAME_CENTER "QuarnEngine.SocialPlatforms.GameCenter."
constexpr char kAssembly[] = "QuarnEngine.GameCenterModule.dll";

std::string s_Heard;

std::string ToText(System::Object* object)
{
    // The cast is unchecked, so just strings or null may come here. Callbacks qualify because
    // Named makes them from strings.
    return object ? static_cast<String*>(object)->Utf8() : "null";
}

/// A line: the method's name and what it got.
template <class... A>
void Hear(const char* method, const A&... arguments)
{
    s_Heard += method;
    const auto add = [](const auto& argument)
    {
        // Numbers, bools included, go through std::to_string, so true is written as 1. Everything
        // else must convert to an object pointer that ToText can read.
        if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(argument)>>)
            s_Heard += " " + std::to_string(argument);
        else
            s_Heard += " " + ToText(argument);
    };
    (add(arguments), ...);
    s_Heard += "\n";
}

// These structs come by reference or inside arrays, so the order and width of their fields are the
// layout shared with the native side. Flags take a whole int32_t for that reason.
struct UserProfile
{
    String* userName;
    String* userID;
    String* gameID;
    int32_t isFriend;
    System::Object* image;
};
struct AchievementDescription
{
    String* identifier;
    String* title;
    System::Object* image;
    String* achievedDescription;
    String* unachievedDescription;
    int32_t isHidden;
    int32_t points;
};
struct Achievement
{
    String* identifier;
    double percentCompleted;
    int32_t isCompleted;
    int32_t isHidden;
    int32_t lastReported;
};
struct Score
{
    String* leaderboard;
    // The low half is unsigned so that widening it to 64 bits adds no sign bits that would
    // overwrite the high half.
    uint32_t valueLow;
    int32_t valueHigh;
    int32_t date;
    String* formattedValue;
    String* playerID;
    int32_t rank;
};
const auto s_UserProfile = Class<UserProfile>(GAME_CENTER "GcUserProfileData", kAssembly);
const auto s_Description = Class<AchievementDescription>(GAME_CENTER "GcAchievementDescriptionData", kAssembly);
const auto s_Achievement = Class<Achievement>(GAME_CENTER "GcAchievementData", kAssembly);
const auto s_Score = Class<Score>(GAME_CENTER "GcScoreData", kAssembly);

void HearUser(const char* method, const UserProfile& user, int32_t index)
{
    // The index is written first although it is the last parameter, and the image is left out.
    Hear(method, index, user.userName, user.userID, user.gameID, user.isFriend);
}
void HearScores(const char* method, Array<Score>* scores)
{
    Hear(method, scores->Length());
    // The halves are joined as unsigned numbers and then made signed. For 5000000000, valueHigh is
    // 1 and valueLow is 705032704, as 4294967296 + 705032704 gives the sum. A score line begins
    // with two spaces, one from the method text and one that Hear puts before each argument.
    for (const Score& score : *scores)
        Hear(" ", score.rank, score.playerID, int64_t(uint64_t(score.valueHigh) << 32 | score.valueLow),
             score.formattedValue, score.date, score.leaderboard);
}

// The name serves both as the registered method name and as the first word of the line, so the two
// cannot differ.
#define HEAR_CALLBACK(name) StaticMethod(name, [](System::Object* callback) { Hear(name, callback); })
#define HEAR_CALLBACK_AND_NUMBER(name)                                                                                 \
    StaticMethod(name, [](System::Object* callback, int32_t number) { Hear(name, callback, number); })
#define HEAR_NUMBER(name) StaticMethod(name, [](int32_t number) { Hear(name, number); })
// The image itself is not written down, just the index it came for.
#define HEAR_IMAGE(name) StaticMethod(name, [](System::Object* image, int32_t index) { Hear(name, index); })

const auto s_GameCenterPlatform =
    Class<void>(GAME_CENTER "GameCenterPlatform", kAssembly)
        .StaticMethod("AuthenticateCallbackWrapper",
                      [](int32_t success, String* error) { Hear("AuthenticateCallbackWrapper", success, error); })
        .HEAR_NUMBER("ClearFriends")
        .StaticMethod("SetFriends", [](UserProfile& user, int32_t index) { HearUser("SetFriends", user, index); })
        .HEAR_IMAGE("SetFriendImage")
        .HEAR_CALLBACK_AND_NUMBER("TriggerFriendsCallbackWrapper")
        .HEAR_NUMBER("ClearUsers")
        .StaticMethod("SetUser", [](UserProfile& user, int32_t index) { HearUser("SetUser", user, index); })
        .HEAR_IMAGE("SetUserImage")
        .HEAR_CALLBACK("TriggerUsersCallbackWrapper")
        .HEAR_NUMBER("ClearAchievementDescriptions")
        .StaticMethod("SetAchievementDescription",
                      [](AchievementDescription& description, int32_t index)
                      {
                          // As with users, the index goes first and the image is dropped.
                          Hear("SetAchievementDescription", index, description.identifier, description.title,
                               description.achievedDescription, description.unachievedDescription, description.isHidden,
                               description.points);
                      })
        .HEAR_IMAGE("SetAchievementDescriptionImage")
        .HEAR_CALLBACK("TriggerAchievementDescriptionCallback")
        .StaticMethod("AchievementCallbackWrapper",
                      [](System::Object* callback, Array<Achievement>* achievements)
                      {
                          // The header line carries the callback and the number of achievements,
                          // so an empty array still leaves a trace.
                          Hear("AchievementCallbackWrapper", callback, achievements->Length());
                          // The percentage is cut to a whole number, so 50.0 is written as 50
                          // without the decimals std::to_string would add to a double.
                          for (const Achievement& each : *achievements)
                              Hear(" ", each.identifier, int32_t(each.percentCompleted), each.isCompleted,
                                   each.isHidden, each.lastReported);
                      })
        .HEAR_CALLBACK_AND_NUMBER("ProgressCallbackWrapper")
        .HEAR_NUMBER("TriggerResetAchievementCallback")
        .HEAR_CALLBACK_AND_NUMBER("ScoreCallbackWrapper")
        .StaticMethod("ScoreLoaderCallbackWrapper", [](System::Object* callback, Array<Score>* scores)
                      { HearScores("ScoreLoaderCallbackWrapper", scores); })
        .HEAR_CALLBACK_AND_NUMBER("LeaderboardCallbackWrapper");

struct Leaderboard : System::Object
{
};
// The methods ignore which leaderboard they are called on, so lines of two leaderboards would look
// alike. SetLocalScore writes just the rank.
const auto s_Leaderboard =
    Class<Leaderboard, System::Object>(GAME_CENTER "GcLeaderboard", kAssembly)
        .Method("SetScores", [](Leaderboard*, Array<Score>* scores) { HearScores("SetScores", scores); })
        .Method("SetLocalScore", [](Leaderboard*, Score& score) { Hear("SetLocalScore", score.rank); })
        .Method("SetMaxRange", [](Leaderboard*, uint32_t range) { Hear("SetMaxRange", range); })
        .Method("SetTitle", [](Leaderboard*, String* title) { Hear("SetTitle", title); });

// --- What the game asks for ---

template <class F>
using Call = InternalCall<F>;
using Callback = System::Object*;

// A string stands in for the delegate a game would pass. The native side hands the object back to
// a callback wrapper, where its text tells which request was answered.
Callback Named(const char* name)
{
    return String::New(name);
}

void Authenticate()
{
    // Being static in the function, the call object is made the first time Authenticate runs and
    // kept for later runs.
    static Call<void()> s_Authenticate(GAME_CENTER "GameCenterPlatform::Authenticate");
    s_Authenticate();
}

void AskWhoPlays()
{
    static Call<bool()> s_IsAuthenticated(GAME_CENTER "GameCenterPlatform::GetAuthenticated");
    static Call<String*()> s_GetName(GAME_CENTER "GameCenterPlatform::Internal_UserName");
    static Call<String*()> s_GetOldID(GAME_CENTER "GameCenterPlatform::Internal_LegacyUserID");
    // The first value is a bool and is written as 1 or 0. A missing name or ID would appear as
    // "null".
    Hear("player", s_IsAuthenticated(), s_GetName(), s_GetOldID());
}

void LoadPlayers()
{
    static Call<void(Callback)> s_LoadFriends(GAME_CENTER "GameCenterPlatform::LoadFriends");
    static Call<void(Array<String*>*, Callback)> s_LoadUsers(GAME_CENTER "GameCenterPlatform::Internal_LoadUsers");
    s_LoadFriends(Named("friends"));
    s_LoadUsers(Array<String*>::New({String::New("p1"), String::New("p9")}), Named("users"));
    // A null list of IDs must be accepted too, and still comes with a callback of its own.
    s_LoadUsers(nullptr, Named("nobody"));
}

void LoadAchievements()
{
    static Call<void(Callback)> s_Describe(GAME_CENTER "GameCenterPlatform::InternalLoadAchievementDescriptions");
    static Call<void(Callback)> s_Load(GAME_CENTER "GameCenterPlatform::InternalLoadAchievements");
    s_Describe(Named("descriptions"));
    s_Load(Named("achievements"));
}

void ReportProgress()
{
    static Call<void(String*, double, Callback)> s_Report(GAME_CENTER "GameCenterPlatform::InternalReportProgress");
    // The three reports use one achievement twice, with 50 and then 60, and another once with 10.
    // Each has its own callback name, so the answers can be told apart.
    s_Report(String::New("climber"), 50, Named("no further"));
    s_Report(String::New("climber"), 60, Named("further"));
    s_Report(String::New("diver"), 10, Named("new"));
}

void ResetAchievements()
{
    static Call<void()> s_Reset(GAME_CENTER "GameCenterPlatform::ResetAllAchievements");
    s_Reset();
}

void AskForScores()
{
    static Call<void(int64_t, String*, Callback)> s_Report(GAME_CENTER "GameCenterPlatform::InternalReportScore");
    static Call<void(String*, Callback)> s_LoadTop(GAME_CENTER "GameCenterPlatform::InternalLoadScores");
    // The score does not fit into 32 bits, so it shows whether both halves of a score survive the
    // way.
    s_Report(5000000000, String::New("height"), Named("reported"));
    s_LoadTop(String::New("height"), Named("top"));
}

// The native request, kept between the two leaderboard calls. It belongs to this file until
// DisposeLeaderboard gives it back.
void* s_Request;

void LoadLeaderboard()
{
    static Call<void*(Leaderboard*, Array<String*>*, String*, int32_t, int32_t, int32_t, int32_t, Callback)> s_Load(
        GAME_CENTER "GcLeaderboard::GcLeaderboard_LoadScores");
    // The leaderboard object is new and not kept here; just the returned request is stored for
    // later.
    s_Request = s_Load(New<Leaderboard>(), Array<String*>::New({String::New("p1")}), String::New("height"), 3, 20, 1, 2,
                       Named("leaderboard"));
}
void DisposeLeaderboard()
{
    static Call<bool(void*)> s_IsLoading(GAME_CENTER "GcLeaderboard::GcLeaderboard_Loading");
    static Call<void(void*)> s_Dispose(GAME_CENTER "GcLeaderboard::GcLeaderboard_Dispose");
    // The loading state has to be asked for before the request is disposed of. The pointer is not
    // cleared afterwards, so LoadLeaderboard must come before another use.
    Hear("loading", s_IsLoading(s_Request));
    s_Dispose(s_Request);
    // Disposing of null must do no harm.
    s_Dispose(nullptr);
}

// The exchange returns the collected text and leaves the string empty, so each reading holds just
// what came since the one before.
const auto s_Calls = Class<void, System::Object>("Game.GameCenter")
                         .StaticMethod("TakeWhatWasHeard", [] { return std::exchange(s_Heard, {}); })
                         .StaticMethod("Authenticate", &Authenticate)
                         .StaticMethod("AskWhoPlays", &AskWhoPlays)
                         .StaticMethod("LoadPlayers", &LoadPlayers)
                         .StaticMethod("LoadAchievements", &LoadAchievements)
                         .StaticMethod("ReportProgress", &ReportProgress)
                         .StaticMethod("ResetAchievements", &ResetAchievements)
                         .StaticMethod("AskForScores", &AskForScores)
                         .StaticMethod("LoadLeaderboard", &LoadLeaderboard)
                         .StaticMethod("DisposeLeaderboard", &DisposeLeaderboard);
} // namespace
