#include "Samples/Scripts/Story.h"

#include <cstdlib>

namespace Lanterns
{
/// Sends everyone home when the game has gone on for the seconds behind "-patience". Ada is done long before, unless
/// somebody has damaged the street.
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
        if (Time::GetRealtimeSinceStartup() < s_Patience)
            return;
        Application::SetQuitCheck(nullptr);
        Application::Quit(40);
    }

private:
    static inline float s_Patience = 0;
};

static const auto s_Watchman = Class<Watchman, MonoBehaviour>("Lanterns.Watchman")
                                   .StaticMethod("Begin", &Watchman::Begin)
                                   .Method("Update", &Watchman::Update);
} // namespace Lanterns
