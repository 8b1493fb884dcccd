/*
 * Signs the local player in and tells scripts about that player, friends and other users. Sign-in
 * starts in Authenticate and goes on in OnAuthenticated, which can be called several times: with a
 * dialog to show, then without one when the matter is settled. Lists of players go through
 * TellUsers, which hands over each player with a blank image, then the photos as they arrive, and
 * at last has the script's callback queued. The local player's photo is kept here for scripts to
 * fetch later.
 */
#include "Host/Bundle.h"
#include "Host/Paths.h"
#include "Modules/GameCenter/GameCenter.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"

#include <atomic>
#include <set>

using Host::GameKit;
using Host::GamePlayer;

namespace
{
// --- The local player ---

KeptScriptObject s_LocalPlayerImage;
// True while a dialog that was shown still has to be followed by GameCenterDialogClosed.
bool s_IsSigningIn; // in a dialog

bool IsAuthenticated()
{
    return GameKit::Get() && GameKit::Get()->IsAuthenticated();
}

// Takes a pointer to a member, so that one function serves the alias and the identifiers. Without
// GameKit the text is empty.
core::string GetLocalPlayerText(std::string GamePlayer::*text)
{
    return core::string(GameKit::Get() ? (GameKit::Get()->GetLocalPlayer().*text).c_str() : "");
}

/// Games of the subscription service must do without the old identifiers.
bool IsArcadeGame()
{
    const Host::Bundle bundle(Host::GetBundlePath());
    // A missing key means no; a key that is there has to equal the integer 1.
    const auto value = bundle.GetInfo().find("NSApplicationRequiresArcade");
    return value != bundle.GetInfo().end() && value->second == Host::Property(int64_t(1));
}

void AnswerAuthentication(ScriptingArguments& arguments, bool isAuthenticated, const std::string& error)
{
    arguments.AddInt(isAuthenticated);
    arguments.AddString(ToScriptingStringOrNull(error));
}

void OnAuthenticated(const Host::GameDialog* dialog, const std::string& error)
{
    if (dialog)
    {
        // The new dialog is shown before the old one is reported closed. Two dialogs in a row and
        // a final call without one make two shows and two closes. If the new one can't be shown,
        // the flag falls and the old one is still closed.
        const bool isShown = ShowGameCenterDialog(*dialog);
        if (std::exchange(s_IsSigningIn, isShown))
            GameCenterDialogClosed(); // the new one has taken its place
        return;
    }
    // Covers success and failure alike, and does nothing if no dialog was up.
    if (std::exchange(s_IsSigningIn, false))
        GameCenterDialogClosed();
    if (!IsAuthenticated())
        return QueueGameCenterCall("AuthenticateCallbackWrapper", [error](ScriptingArguments& arguments)
                                   { AnswerAuthentication(arguments, false, error); });
    GameKit& kit = *GameKit::Get();
    // Success is answered only when the photo request has been. Its error is ignored, for the
    // player is signed in with or without a photo.
    const auto answerWithPhoto = [](const Host::GameImage& photo, const std::string&)
    {
        const auto addArguments = [photo](ScriptingArguments& arguments)
        {
            // Made when the queued call runs but before the script itself is called, so the
            // script's callback finds the image in place.
            s_LocalPlayerImage = KeptScriptObject(CreateGameCenterTexture(photo));
            AnswerAuthentication(arguments, true, "");
        };
        QueueGameCenterCall("AuthenticateCallbackWrapper", addArguments);
    };
    kit.LoadPhoto(kit.GetLocalPlayer(), answerWithPhoto);
}

void Authenticate()
{
    GameKit* kit = GameKit::Get();
    // In this case the answer comes later, through OnAuthenticated. A player who is signed in
    // already, or a missing GameKit, is answered directly below.
    if (kit && !kit->IsAuthenticated())
        return kit->SetAuthenticateHandler(&OnAuthenticated);
    CallGameCenterPlatform("AuthenticateCallbackWrapper", [kit](ScriptingArguments& arguments)
                           { AnswerAuthentication(arguments, kit, kit ? "" : "GameCenter is not supported"); });
}

ScriptingObjectPtr GetLocalPlayerImage()
{
    // Without a signed-in player the kept image gives way to a blank one, so an earlier player's
    // photo isn't returned. A signed-in player gets a blank one only while there is no image yet.
    if (!IsAuthenticated() || !s_LocalPlayerImage.Get())
        s_LocalPlayerImage = KeptScriptObject(CreateGameCenterTexture({}));
    return s_LocalPlayerImage.Get();
}

// --- Friends and others. Scripts get each player, then each photo, then the callback. ---

/// The layout in which scripts read a player's profile.
struct UserProfileData
{
    // TellUser fills userID from teamPlayerID and gameID from gamePlayerID.
    ScriptingStringPtr userName;
    ScriptingStringPtr userID;
    ScriptingStringPtr gameID;
    int32_t isFriend;
    ScriptingObjectPtr image;
};

struct UserMethods
{
    // Names of script methods. Friends and other users have separate ones with the same arguments,
    // so TellUsers can serve both.
    const char* clear;
    const char* setUser;
    const char* setImage;
};
constexpr UserMethods kFriendMethods = {"ClearFriends", "SetFriends", "SetFriendImage"};
constexpr UserMethods kUserMethods = {"ClearUsers", "SetUser", "SetUserImage"};

void TellUser(const UserMethods& methods, const GamePlayer& player, bool isFriend, int32_t index)
{
    UserProfileData data; // on the stack, where the collector sees the strings
    CallGameCenterPlatform(methods.setUser,
                           [&](ScriptingArguments& arguments)
                           {
                               // The blank texture is there until setImage brings the photo.
                               data = {
                                   ToScriptingStringOrNull(player.alias), ToScriptingStringOrNull(player.teamPlayerID),
                                   ToScriptingStringOrNull(player.gamePlayerID), isFriend, CreateGameCenterTexture({})};
                               arguments.AddStruct(&data);
                               arguments.AddInt(index);
                           });
}

// Leads to one call of done: at once for an empty list, otherwise with the last photo. isFriend is
// called only before this returns, so it may refer to the caller's locals; done is copied into the
// answers and may not.
void TellUsers(const UserMethods& methods, const std::vector<GamePlayer>& players,
               const std::function<bool(const GamePlayer&)>& isFriend, const std::function<void()>& done)
{
    CallGameCenterPlatform(methods.clear, [&](ScriptingArguments& arguments) { arguments.AddInt(players.size()); });
    if (players.empty())
        return done();
    // Holds the full count from the start. With two players the answers take it to 1 and then 0,
    // however early the first one comes.
    const auto missingPhotos = std::make_shared<std::atomic<size_t>>(players.size());
    for (size_t i = 0; i < players.size(); ++i)
    {
        TellUser(methods, players[i], isFriend(players[i]), int32_t(i));
        // Capturing by value copies what methods and done refer to, not the references, so the
        // answer can come after this function has returned.
        const auto tellPhoto = [=](const Host::GameImage& photo, const std::string&)
        {
            const auto addArguments = [&](ScriptingArguments& arguments)
            {
                arguments.AddObject(CreateGameCenterTexture(photo));
                arguments.AddInt(int32_t(i));
            };
            // The photo is passed on without a look at the error, and each answer counts, so a
            // failure can't hold done back.
            CallGameCenterPlatform(methods.setImage, addArguments);
            if (--*missingPhotos == 0)
                done();
        };
        GameKit::Get()->LoadPhoto(players[i], tellPhoto);
    }
}

void LoadFriends(ScriptingObjectPtr callback)
{
    GameKit* kit = GameKit::Get();
    if (!kit)
        return;
    const auto done = [callback = KeptScriptObject(callback)]
    {
        QueueGameCenterCall("TriggerFriendsCallbackWrapper",
                            [callback](ScriptingArguments& arguments)
                            {
                                arguments.AddObject(callback.Get());
                                arguments.AddInt(1);
                            });
    };
    kit->LoadFriends(
        [done](const std::vector<GamePlayer>& friends, const std::string&)
        {
            TellUsers(
                kFriendMethods, friends, [](const GamePlayer&) { return true; }, done);
        });
}

void LoadUsers(ScriptingArrayPtr identifiers, ScriptingObjectPtr callback)
{
    const auto done = [callback = KeptScriptObject(callback)]
    {
        QueueGameCenterCall("TriggerUsersCallbackWrapper",
                            [callback](ScriptingArguments& arguments) { arguments.AddObject(callback.Get()); });
    };
    // Read now, since the array itself isn't kept for the answers.
    const std::vector<std::string> wanted = ToGameKitTexts(identifiers);
    // Comes before the GameKit check, so a request for nobody is answered even where there is no
    // GameKit.
    if (wanted.empty())
        return done();
    GameKit* kit = GameKit::Get();
    if (!kit)
        return;
    kit->LoadPlayers(wanted,
                     [=](const std::vector<GamePlayer>& players, const std::string& error)
                     {
                         if (players.empty() || !error.empty())
                             return done();
                         // Friends are loaded as well, just to set the friend flag of each user.
                         kit->LoadFriends(
                             [=](const std::vector<GamePlayer>& friends, const std::string&)
                             {
                                 std::set<std::string> friendIDs;
                                 for (const GamePlayer& player : friends)
                                     friendIDs.insert(player.playerID);
                                 // Left in the set, it would make a friend of any user whose ID is
                                 // unknown too.
                                 friendIDs.erase(""); // unknown
                                 TellUsers(
                                     kUserMethods, players,
                                     [&](const GamePlayer& player) { return friendIDs.contains(player.playerID); },
                                     done);
                             });
                     });
}
} // namespace

// Keeps the order of the texts. StartLoadingLeaderboard uses it too, for its user IDs.
std::vector<std::string> ToGameKitTexts(ScriptingArrayPtr array)
{
    dynamic_array<core::string> texts;
    ScriptingStringArrayToStrings(texts, array);
    std::vector<std::string> result;
    for (const core::string& text : texts)
        result.emplace_back(text.c_str());
    return result;
}

void BindGameCenterPlayers()
{
    BindInternalCall<&Authenticate>(GAME_CENTER_PLATFORM "Authenticate");
    BindInternalCall<&IsAuthenticated>(GAME_CENTER_PLATFORM "GetAuthenticated");
    BindInternalCall(GAME_CENTER_PLATFORM "GetIsUnderage",
                     [] { return GameKit::Get() && GameKit::Get()->IsUnderage(); });
    BindInternalCall(GAME_CENTER_PLATFORM "Internal_UserName", [] { return GetLocalPlayerText(&GamePlayer::alias); });
    BindInternalCall(GAME_CENTER_PLATFORM "Internal_UserID",
                     [] { return GetLocalPlayerText(&GamePlayer::teamPlayerID); });
    BindInternalCall(GAME_CENTER_PLATFORM "Internal_UserGameID",
                     [] { return GetLocalPlayerText(&GamePlayer::gamePlayerID); });
    // playerID is the old identifier, for which an arcade game gets an empty text.
    BindInternalCall(GAME_CENTER_PLATFORM "Internal_LegacyUserID",
                     [] { return IsArcadeGame() ? core::string() : GetLocalPlayerText(&GamePlayer::playerID); });
    BindInternalCall<&GetLocalPlayerImage>(GAME_CENTER_PLATFORM "GetUserImage");
    BindInternalCall<&LoadFriends>(GAME_CENTER_PLATFORM "LoadFriends");
    BindInternalCall<&LoadUsers>(GAME_CENTER_PLATFORM "Internal_LoadUsers");
}
