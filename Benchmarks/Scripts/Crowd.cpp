/*
 * Starts the wanted number of objects with an empty Update, lets the first 100 frames pass, and
 * logs the mean time of a frame over somewhat more than two seconds before it quits.
 */
#include "ScriptClasses/Script.h"

#include <string>

// What a frame costs when there are many scripts: "-crowd" tells how many.

namespace Crowd
{
using namespace QuarnEngine;

struct Walker : MonoBehaviour
{
    void Update() {}
};

struct Director : MonoBehaviour
{
    void Start()
    {
        const int32_t count = std::stoi(Application::GetCommandLineValue("crowd"));
        for (int32_t i = 0; i < count; ++i)
            New<GameObject>("Walker")->AddComponent<Walker>();
    }

    void Update()
    {
        const float now = Time::GetRealtimeSinceStartup();
        const int32_t frame = Time::GetFrameCount();
        // Both marks move along until frame 99, which leaves the start-up out. With 2000 frames in
        // 2.002 seconds after it, about 1001e-6 is logged; the factor 1e6 is there because
        // std::to_string keeps just six decimals.
        if (frame < 100)
        {
            m_Start = now;
            m_FirstFrame = frame;
        }
        else if (now - m_Start > 2)
        {
            Debug::Log("seconds a frame: " + std::to_string(double(now - m_Start) / (frame - m_FirstFrame) * 1e6) +
                       "e-6");
            Application::Quit();
        }
    }

private:
    float m_Start = 0;
    int32_t m_FirstFrame = 0;
};

static const auto s_Walker = Class<Walker, MonoBehaviour>("Crowd.Walker");
static const auto s_Director = Class<Director, MonoBehaviour>("Crowd.Director");
} // namespace Crowd
