#include "Samples/Scripts/Story.h"

#include <cstdlib>
#include <ctime>

namespace Lanterns
{
/// Sends everyone home when nothing has been told for the seconds behind "-patience": somebody has damaged the street.
/// Only those seconds count in which the game could run: on a busy machine everything takes longer.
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
            m_LastTold = GetSecondsAwake();
        }
        if (GetSecondsAwake() < m_LastTold + s_Patience)
            return;
        Application::SetQuitCheck(nullptr);
        Application::Quit(40);
    }

private:
    static double GetSecondsAwake()
    {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    }

    static inline float s_Patience = 0;
    int32_t m_LinesTold = -1;
    double m_LastTold = 0;
};

static const auto s_Watchman =
    Class<Watchman, MonoBehaviour>("Lanterns.Watchman").StaticMethod("Begin", &Watchman::Begin);
} // namespace Lanterns
