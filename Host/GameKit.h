#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace Host
{
class Window;

struct GamePlayer
{
    std::string alias;        ///< as others see them
    std::string teamPlayerID; ///< the same in all games of one maker
    std::string gamePlayerID; ///< in this game alone
    std::string playerID;     ///< the oldest of the three
};

struct Achievement
{
    std::string identifier;
    double percentComplete = 0;
    bool isCompleted = false;
    bool isHidden = false;
    int64_t lastReported = 0;           ///< in seconds since 1970
    bool showsCompletionBanner = false; ///< when a report completes it
};

struct AchievementDescription
{
    std::string identifier;
    std::string title;
    std::string achievedDescription;
    std::string unachievedDescription;
    bool isHidden = false; ///< until it is achieved
    int32_t maximumPoints = 0;
};

struct GameScore
{
    std::string leaderboard;
    int64_t value = 0;
    std::string formattedValue;
    int64_t date = 0; ///< in seconds since 1970
    GamePlayer player;
    int32_t rank = 0; ///< 1 is the best
};

/// A question for scores. The scopes have the numbers that scripts pass.
struct ScoreRequest
{
    static constexpr int32_t kAllTime = 2;

    std::string leaderboard;
    std::optional<std::vector<GamePlayer>> players; ///< only their scores; nothing: those of all players
    int32_t playerScope = 0;
    int32_t timeScope = kAllTime;
    int32_t firstRank = 1;
    int32_t count = 1;
};

struct ScoreList
{
    std::vector<GameScore> scores;
    std::optional<GameScore> ofLocalPlayer;
    uint32_t maximumRange = 0; ///< how many scores there are in all
    std::string title;
};

/// RGBA, rows from the top.
struct GameImage
{
    int32_t width = 0;
    int32_t height = 0;
    std::vector<uint8_t> pixels;
};

struct GameDialog
{
    enum Kind
    {
        kSignIn,
        kAchievements,
        kLeaderboards,
    };
    Kind kind = kSignIn;
    std::string leaderboard; ///< shows only this one, over the time scope; empty: all of them
    int32_t timeScope = 0;
};

/// The service that knows a player's friends, achievements and scores. This machine has none, so Get returns null.
/// Tests bring their own:
///
///     FakeGameKit kit;
///     kit.friends = {{.alias = "Ada"}};
///
/// Answers come later, on any thread, with a description of the error or an empty text. Texts that the service doesn't
/// know are empty.
class GameKit
{
public:
    template <class T>
    using Answer = std::function<void(const T& result, const std::string& error)>;
    using Done = std::function<void(const std::string& error)>;

    static GameKit* Get() { return s_GameKit; }
    static void Override(GameKit* other) { s_GameKit = other; }

    virtual ~GameKit() = default;

    // --- Players ---

    virtual GamePlayer GetLocalPlayer() const = 0;
    virtual bool IsAuthenticated() const = 0;
    virtual bool IsUnderage() const = 0;

    /// Sets the handler that is called on the main thread, now and whenever the player signs in or out. It gets a
    /// dialog that has to be shown first, or else the result.
    virtual void SetAuthenticateHandler(std::function<void(const GameDialog* dialog, const std::string& error)>) = 0;

    virtual void LoadFriends(Answer<std::vector<GamePlayer>> answer) = 0;
    virtual void LoadPlayers(const std::vector<std::string>& identifiers, Answer<std::vector<GamePlayer>> answer) = 0;
    virtual void LoadPhoto(const GamePlayer& player, Answer<GameImage> answer) = 0;

    // --- Achievements of the local player ---

    virtual void LoadAchievementDescriptions(Answer<std::vector<AchievementDescription>> answer) = 0;
    virtual void LoadAchievementImage(const std::string& identifier, Answer<GameImage> answer) = 0;
    virtual void LoadAchievements(Answer<std::vector<Achievement>> answer) = 0;
    virtual void ReportAchievement(const Achievement& achievement, Done done) = 0;
    virtual void ResetAchievements(Done done) = 0;

    // --- Scores ---

    virtual void LoadScores(const ScoreRequest& request, Answer<ScoreList> answer) = 0;
    virtual void ReportScore(const std::string& leaderboard, int64_t value, Done done) = 0;

    /// Shows a dialog over the window. `onClosed` is called on the main thread, except after signing in, which has its
    /// own handler. Returns false when there is no such dialog.
    virtual bool ShowDialog(const GameDialog& dialog, Window* parent, std::function<void()> onClosed) = 0;

private:
    static inline GameKit* s_GameKit = nullptr;
};
} // namespace Host
