/*
 * Registers components that each put one part of the player's life to the test: start and quit, a
 * termination signal, pause, focus, window modes, a bundle that moves. The engine calls their
 * message methods, which report by printing and in several cases end the run through
 * Application::Quit. Witness and the quit check share s_MayQuit, so that a refused quit can be
 * seen next to a granted one. Server adds two threads that call the engine alongside the main
 * thread. PauseWitness and BackgroundWitness report on standard error instead.
 */
#include "Host/ScriptingRuntime/Thread.h"
#include "ScriptClasses/ImmediateGUI.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <thread>

// What happens to scripts while the player starts and ends: they say it on standard output.

using namespace QuarnEngine;

namespace
{
// Written by Witness and read by the quit check. It starts as true, so scripts that leave it alone
// may quit at their first request.
bool s_MayQuit = true;

/// A static method that the player calls while it starts.
struct Startup
{
    static void Report() { puts("before the first scene"); }
};

/// As whoever has changed the player loop does at the end.
void RestorePlayerLoop()
{
    static InternalCall<Array<void*>*()> s_GetDefault("QuarnEngine.LowLevel.PlayerLoop::GetDefaultPlayerLoopInternal");
    static InternalCall<void(Array<void*>*)> s_Set("QuarnEngine.LowLevel.PlayerLoop::SetPlayerLoopInternal");
    // Hands the engine its own default loop back through the same calls a script would use, here
    // from within OnDestroy, while the player is ending.
    s_Set(s_GetDefault());
}

/// Lives in the first scene.
struct Witness : MonoBehaviour
{
    void Awake() { puts("Awake"); }
    void Start() { puts("Start"); }
    void Update()
    {
        printf("Update %d\n", ++m_Frame);
        // Must be set before Quit, so that the check sees this frame's answer. Frame 1 gives 1 >
        // 1, false, and the quit with code 1 is refused; frame 2 gives true, and code 2 may go
        // through.
        s_MayQuit = m_Frame > 1;
        Application::Quit(m_Frame);
    }
    void OnApplicationPause(bool paused) { printf("OnApplicationPause %d\n", paused); }
    void OnApplicationFocus(bool focused) { printf("OnApplicationFocus %d\n", focused); }
    void OnApplicationQuit() { puts("OnApplicationQuit"); }
    void OnDisable() { puts("OnDisable"); }
    void OnDestroy()
    {
        puts("OnDestroy");
        RestorePlayerLoop();
        Resources::UnloadUnusedAssets();
    }

private:
    int m_Frame = 0;
};

/// Serves until the machine sends it away, with threads that know nothing of its end.
struct Server : MonoBehaviour
{
    void Start()
    {
        // Loops without end and is detached, so nothing waits for it. It captures nothing, and so
        // does not touch the Server after that is gone.
        std::thread(
            []
            {
                AttachedThread attached;
                for (;;)
                    Application::GetPersistentDataPath();
            })
            .detach();
        // Captures this and reads m_IsClosing, so the Server must outlive it. OnDestroy sees to
        // that by joining.
        m_Archivist = std::thread(
            [this]
            {
                AttachedThread attached;
                while (!m_IsClosing)
                    Application::GetPersistentDataPath();
                printf("archived in %s\n", Application::GetPersistentDataPath().c_str());
            });
    }
    void Update()
    {
        // Equality makes the signal go out once, in the third update, even if more frames follow
        // before the player ends.
        if (++m_Frame == 3)
            raise(SIGTERM);
    }
    void OnApplicationQuit() { printf("saved after %d frames of run %d\n", m_Frame, PlayerPrefs::GetInt("runs")); }
    void OnDestroy()
    {
        PlayerPrefs::SetInt("runs", PlayerPrefs::GetInt("runs") + 1);
        // Must come before the join: the archivist leaves its loop only on this flag, and join
        // would otherwise wait for ever. Its last line, with another call into the engine, is
        // printed before join returns.
        m_IsClosing = true;
        m_Archivist.join();
    }

private:
    int m_Frame = 0;
    // Atomic because the main thread writes it while the archivist reads it.
    std::atomic<bool> m_IsClosing = false;
    // Has to be joined before it is destroyed, as a std::thread that is still joinable then ends
    // the whole process.
    std::thread m_Archivist;
};

/// Has the window changed, and says what it sees in the course of it.
struct WindowWitness : MonoBehaviour
{
    void Start()
    {
        static InternalCall<String*()> s_GetURL("QuarnEngine.Application::get_absoluteURL");
        puts(s_GetURL()->Utf8().c_str());
        printf("quality level %d\n", QualitySettings::GetQualityLevel());
        StartCoroutine(ChangeTheWindow());
    }

private:
    static void Tell()
    {
        printf("%dx%d mode %d\n", Screen::GetWidth(), Screen::GetHeight(), int(Screen::GetFullScreenMode()));
    }

    IEnumerator* ChangeTheWindow()
    {
        Tell();
        Screen::SetResolution(320, 200, FullScreenMode::kFullScreenWindow);
        co_yield nullptr;
        Tell();
        Screen::SetResolution(640, 400, FullScreenMode::kWindowed);
        // The first request is given one frame and then reported as it stands. This one is awaited
        // for as many frames as it takes, and the quit with code 5 comes only once the mode is
        // windowed.
        while (Screen::GetFullScreenMode() != FullScreenMode::kWindowed)
            co_yield nullptr;
        Tell();
        Application::Quit(5);
    }
};

/// Makes what the engine has shapes for.
struct Potter : MonoBehaviour
{
    void Start()
    {
        for (const auto type : {PrimitiveType::kSphere, PrimitiveType::kCapsule, PrimitiveType::kCylinder,
                                PrimitiveType::kCube, PrimitiveType::kPlane, PrimitiveType::kQuad})
        {
            GameObject* shape = GameObject::CreatePrimitive(type);
            // Extents reach from the middle to a side, so they are doubled: an extent of 0.5
            // prints as 1.
            const Vector3 size = shape->GetComponent<MeshFilter>()->GetSharedMesh()->GetBounds().extents * 2;
            printf("%s %g %g %g\n", shape->GetName().c_str(), size.x, size.y, size.z);
        }
        Application::Quit(7);
    }
};

/// Moves the game elsewhere, and goes on to the next scene.
struct Mover : MonoBehaviour
{
    void Start()
    {
        static InternalCall<String*()> s_GetContents("QuarnEngine.Application::get_dataPath");
        // The parent of the data path is taken as the bundle: /Games/My.app/Contents gives
        // /Games/My.app, which becomes /Games/Elsewhere.app. The rename comes before LoadScene, so
        // the next scene is asked for when the old path no longer exists.
        const std::filesystem::path bundle = std::filesystem::path(s_GetContents()->Utf8()).parent_path();
        std::filesystem::rename(bundle, bundle.parent_path() / "Elsewhere.app");
        SceneManager::LoadScene("Pottery");
    }
};

/// Says how much of the game has gone on while it was paused.
struct PauseWitness : MonoBehaviour
{
    void Update() { ++m_Frames; }
    void OnApplicationPause(bool isPaused)
    {
        if (!isPaused)
            fprintf(stderr, "%d frames in the pause\n", m_Frames);
        // Cleared at both ends of a pause, so the number printed on return covers only the updates
        // since the pause began.
        m_Frames = 0;
    }
    void OnGUI()
    {
        if (Event::GetCurrent()->GetType() == EventType::ScrollWheel)
            fputs("scrolled\n", stderr);
    }
    void OnApplicationQuit() { fprintf(stderr, "%d frames before the end\n", m_Frames); }

private:
    int m_Frames = 0;
};

/// Decides that the game goes on without the user, when the user has gone.
struct BackgroundWitness : MonoBehaviour
{
    void Update() { ++m_Frames; }
    void OnApplicationFocus(bool isFocused)
    {
        static InternalCall<void(bool)> s_SetRunInBackground("QuarnEngine.Application::set_runInBackground");
        s_SetRunInBackground(!isFocused);
        // Each change of focus starts the count again, so OnApplicationQuit judges only the frames
        // since the last one: 20 are few, 21 are many.
        m_Frames = 0;
    }
    void OnApplicationQuit() { fprintf(stderr, "%s frames in the background\n", m_Frames > 20 ? "many" : "few"); }

private:
    int m_Frames = 0;
};

// The static object below does its work in its constructor, which registers the classes and the
// quit check as the library's statics are initialised.
struct Declarations
{
    Declarations()
    {
        Application::SetQuitCheck(
            []
            {
                puts(s_MayQuit ? "may quit" : "may not quit");
                return s_MayQuit;
            });
        Class<Startup>("Game.Startup").StaticMethod("Report", &Startup::Report);
        Class<Witness, MonoBehaviour>("Game.Witness");
        Class<Server, MonoBehaviour>("Game.Server");
        Class<PauseWitness, MonoBehaviour>("Game.PauseWitness");
        Class<BackgroundWitness, MonoBehaviour>("Game.BackgroundWitness");
        Class<Mover, MonoBehaviour>("Game.Mover");
        Class<Potter, MonoBehaviour>("Game.Potter");
        Class<WindowWitness, MonoBehaviour>("Game.WindowWitness");
    }
} s_Declarations;
} // namespace
