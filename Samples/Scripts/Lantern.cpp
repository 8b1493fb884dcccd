#include "Host/ScriptingRuntime/Script.h"

using namespace QuarnEngine;

namespace
{
/// Burns until dawn, which is the end of the game.
struct Lantern : MonoBehaviour
{
    float secondsUntilDawn = 10;

    void Start()
    {
        Debug::Log("The lantern is lit.");
        StartCoroutine(WaitForDawn());
    }

private:
    IEnumerator* WaitForDawn()
    {
        co_yield New<WaitForSeconds>(secondsUntilDawn);
        Debug::Log("Dawn: the lantern goes out.");
        Application::Quit();
    }
};

const auto s_Lantern = Class<Lantern, MonoBehaviour>("Lanterns.Lantern")
                           .Field("secondsUntilDawn", &Lantern::secondsUntilDawn)
                           .Method("Start", &Lantern::Start);
} // namespace
