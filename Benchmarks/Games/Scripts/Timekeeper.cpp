#include "ScriptClasses/Script.h"

#include <algorithm>
#include <chrono>
#include <vector>

namespace Games
{
using namespace QuarnEngine;

/// Opens the scene that "-game" names, and tells how long its frames take. Each is a sixtieth of a second of the game,
/// however long it takes, so that all runs are the same.
struct Timekeeper : MonoBehaviour
{
    void Start()
    {
        Object::DontDestroyOnLoad(GetGameObject());
        Time::SetCaptureDeltaTime(1.0F / 60);
        const std::string frames = Application::GetCommandLineValue("frames");
        if (!frames.empty())
            m_FrameCount = std::stoi(frames);
        SceneManager::LoadScene(Application::GetCommandLineValue("game"));
    }

    void Update()
    {
        const auto now = std::chrono::steady_clock::now();
        if (++m_Frame > kWarmUp)
            m_Times.push_back(std::chrono::duration<double>(now - m_Last).count());
        m_Last = now;
        if (m_Frame == kWarmUp)
            Debug::Log("The measurement begins."); // for profilers
        if (m_Frame < kWarmUp + m_FrameCount)
            return;
        std::ranges::sort(m_Times);
        Debug::Log("seconds a frame: " + std::to_string(m_Times[m_Times.size() / 10] * 1e6) +
                   "e-6"); // the fastest tenth
        Application::Quit();
    }

private:
    static constexpr int32_t kWarmUp = 60;
    int32_t m_FrameCount = 300, m_Frame = 0;
    std::chrono::steady_clock::time_point m_Last;
    std::vector<double> m_Times;
};

static const auto s_Timekeeper = Class<Timekeeper, MonoBehaviour>("Games.Timekeeper");
} // namespace Games
