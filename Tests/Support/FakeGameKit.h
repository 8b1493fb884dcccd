/*
 * Stands in for the host's game service and lets a test decide when its callbacks arrive. Loads
 * and reports don't call back at once: Later queues each one together with a copy of its result
 * and of `error` as they are at that moment. Answer then runs the queue on another thread and
 * waits for it. The public fields serve both ways, as the source of the answers and as the record
 * of what was asked for.
 */
#pragma once

#include "Host/GameKit.h"

#include <algorithm>
#include <thread>
#include <utility>

/// A Game Center that knows what the test tells it. It answers when it is told to, on a thread of its own:
///
///     FakeGameKit kit;
///     kit.friends = {{.alias = "Ada"}};
///     ... // a script asks for its friends
///     kit.Answer();
class FakeGameKit final : public Host::GameKit
{
public:
    FakeGameKit() { Override(this); }
    ~FakeGameKit() override { Override(nullptr); }

    /// Everything that was asked for, and what the answers ask for in turn.
    void Answer()
    {
        // A callback may ask for something more, which lands in m_Answers while its round runs, so
        // rounds go on until one leaves the queue empty. An answer that makes one further request
        // takes two rounds, each with its own thread.
        while (!m_Answers.empty())
            std::thread(
                [answers = std::exchange(m_Answers, {})]
                {
                    // The closure owns this vector; m_Answers was emptied by the exchange, so a
                    // callback that queues more can't disturb the iteration. The caller waits in
                    // join meanwhile, which is why the queue does without a lock.
                    for (const auto& answer : answers)
                        answer();
                })
                .join();
    }

    Host::GamePlayer GetLocalPlayer() const override { return localPlayer; }
    bool IsAuthenticated() const override { return isAuthenticated; }
    bool IsUnderage() const override { return false; }
    void SetAuthenticateHandler(
        std::function<void(const Host::GameDialog* dialog, const std::string& error)> handler) override
    {
        onAuthenticate = std::move(handler);
    }
    // `GameKit::` is needed: inside this class plain `Answer` names the method above.
    void LoadFriends(GameKit::Answer<std::vector<Host::GamePlayer>> answer) override { Later(answer, friends); }
    void LoadPlayers(const std::vector<std::string>& identifiers,
                     GameKit::Answer<std::vector<Host::GamePlayer>> answer) override
    {
        // The result follows the order of `players`, and unknown identifiers are left out: with
        // players A, B, C, a request for C, X, A gives A, C.
        std::vector<Host::GamePlayer> found;
        for (const Host::GamePlayer& player : players)
            if (std::find(identifiers.begin(), identifiers.end(), player.playerID) != identifiers.end())
                found.push_back(player);
        Later(answer, found);
    }
    void LoadPhoto(const Host::GamePlayer&, GameKit::Answer<Host::GameImage> answer) override { Later(answer, {}); }

    void LoadAchievementDescriptions(GameKit::Answer<std::vector<Host::AchievementDescription>> answer) override
    {
        Later(answer, descriptions);
    }
    void LoadAchievementImage(const std::string&, GameKit::Answer<Host::GameImage> answer) override
    {
        Later(answer, {});
    }
    void LoadAchievements(GameKit::Answer<std::vector<Host::Achievement>> answer) override
    {
        Later(answer, achievements);
    }
    void ReportAchievement(const Host::Achievement& achievement, Done done) override
    {
        // Recorded when it is reported, even if `error` makes it fail later. The cast drops the
        // fraction: 99.9 becomes 99.
        reports += achievement.identifier + " " + std::to_string(int(achievement.percentComplete)) + "\n";
        Later(done);
    }
    void ResetAchievements(Done done) override { Later(done); }

    void LoadScores(const Host::ScoreRequest& request, GameKit::Answer<Host::ScoreList> answer) override
    {
        scoreRequest = request;
        Later(answer, scores);
    }
    void ReportScore(const std::string& leaderboard, int64_t value, Done done) override
    {
        reports += leaderboard + " " + std::to_string(value) + "\n";
        Later(done);
    }
    bool ShowDialog(const Host::GameDialog& dialog, Host::Window*, std::function<void()> onClosed) override
    {
        shownDialog = dialog;
        // The dialog stays open until the test calls closeDialog; a second dialog replaces both
        // fields.
        closeDialog = std::move(onClosed);
        return true;
    }

    std::string error; ///< if not empty, everything that is asked for fails with it
    Host::GamePlayer localPlayer;
    bool isAuthenticated = false;
    std::function<void(const Host::GameDialog* dialog, const std::string& error)> onAuthenticate;
    std::vector<Host::GamePlayer> friends;
    std::vector<Host::GamePlayer> players;
    std::vector<Host::AchievementDescription> descriptions;
    std::vector<Host::Achievement> achievements;
    Host::ScoreList scores;
    Host::ScoreRequest scoreRequest; ///< the last
    std::string reports;             ///< a line each
    std::optional<Host::GameDialog> shownDialog;
    std::function<void()> closeDialog;

private:
    // type_identity_t keeps T from being deduced from the result, so the callback alone decides it
    // and `{}` can be passed as an empty image.
    template <class T>
    void Later(const GameKit::Answer<T>& answer, const std::type_identity_t<T>& result)
    {
        // `error = error` copies the member. A plain [=] would capture `this` and read the field
        // only when the answer runs.
        m_Answers.push_back([=, error = error] { answer(result, error); });
    }
    void Later(const Done& done)
    {
        m_Answers.push_back([=, error = error] { done(error); });
    }

    std::vector<std::function<void()>> m_Answers;
};
