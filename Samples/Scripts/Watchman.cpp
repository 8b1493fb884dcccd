#include "Samples/Scripts/Story.h"

#include <cstdlib>

namespace Lanterns
{
/// Sends everyone home when nothing has been told for the seconds behind "-patience": somebody has damaged the street.
struct Watchman : MonoBehaviour
{
    static void Begin()
    {
        s_Patience = strtof(Application::GetCommandLineValue("patience").c_str(), nullptr);
        if (s_Patience > 0)
            Object::DontDestroyOnLoad(New<GameObject>("Watchman")->AddComponent<Watchman>()->GetGameObject());
    }

    void Update()
    {
        if (CountLinesTold() != m_LinesTold)
        {
            m_LinesTold = CountLinesTold();
            m_LastTold = Time::GetRealtimeSinceStartup();
        }
        if (Time::GetRealtimeSinceStartup() < m_LastTold + s_Patience)
            return;
        Application::SetQuitCheck(nullptr);
        Application::Quit(40);
    }

private:
    static inline float s_Patience = 0;
    int32_t m_LinesTold = -1;
    float m_LastTold = 0;
};

static const auto s_Watchman = Class<Watchman, MonoBehaviour>("Lanterns.Watchman")
                                   .StaticMethod("Begin", &Watchman::Begin)
                                   .Method("Update", &Watchman::Update);
} // namespace Lanterns
