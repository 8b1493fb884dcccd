/*
 * Carries answers of the Game Center service into scripts and keeps the game's focus in step with
 * open dialogs. An answer is either passed to a static script method at once or put in a queue,
 * from which one call is made each time the queue is executed. A mutex guards the queue because
 * answers may come on other threads, while the count of open dialogs has no lock and belongs to
 * the main thread.
 */
#include "Modules/GameCenter/GameCenter.h"

#include "Host/Application.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Threads/Mutex.h"

#include <deque>
#include <utility>

// --- Calls ---

KeptScriptObject::KeptScriptObject(ScriptingObjectPtr object)
{
    if (!object)
        return;
    ScriptingGCHandle handle;
    handle.AcquireStrong(object);
    // The pointer never deletes the object. Its deleter releases the strong handle, which runs
    // when the last copy goes and lets the garbage collector take the object.
    m_Object = {object, [handle](TrenoxObject*) mutable
                {
                    if (IsScriptingRuntimeRunning()) // an answer may come after its end
                        handle.Release();
                }};
}

void CallGameCenterPlatform(const char* method, const AddGameCenterArguments& addArguments)
{
    if (!IsScriptingRuntimeRunning())
        return;
    // The service answers on threads that the scripting runtime may not know, and a thread has to
    // be attached before it can run managed code.
    ScopedThreadAttach attach;
    ScriptingInvocation call(
        FindScriptingMethodInClass(kGameCenterAssembly, kGameCenterNamespace, "GameCenterPlatform", method));
    // Arguments are built only now, on the calling thread, so a queued function makes its script
    // strings just before they are used.
    addArguments(call);
    call.InvokeChecked();
}

namespace
{
struct QueuedCall
{
    const char* method;
    AddGameCenterArguments addArguments;
};

struct CallQueue
{
    Mutex mutex;
    std::deque<QueuedCall> calls;
};
CallQueue& GetQueue()
{
    static CallQueue& s_Queue = *new CallQueue; // answers may come at the very end
    return s_Queue;
}
} // namespace

void QueueGameCenterCall(const char* method, AddGameCenterArguments addArguments)
{
    Mutex::AutoLock lock(GetQueue().mutex);
    GetQueue().calls.push_back({method, std::move(addArguments)});
}

void ExecuteGameCenterCallbacks()
{
    QueuedCall call;
    {
        Mutex::AutoLock lock(GetQueue().mutex);
        if (GetQueue().calls.empty())
            return;
        // Taken out under the lock but called after it is released, so a slow script method
        // doesn't hold up threads that queue answers.
        call = std::move(GetQueue().calls.front());
        GetQueue().calls.pop_front();
    }
    CallGameCenterPlatform(call.method, call.addArguments);
}

void ForgetGameCenterCallbacks()
{
    // Declared before the lock and so destroyed after it: the captured script objects are released
    // when the mutex is free again.
    std::deque<QueuedCall> calls;
    Mutex::AutoLock lock(GetQueue().mutex);
    calls.swap(GetQueue().calls);
}

// --- Values ---

ScriptingStringPtr ToScriptingStringOrNull(const std::string& text)
{
    return text.empty() ? nullptr : scripting_string_new({text.data(), text.size()});
}

ScriptingObjectPtr CreateGameCenterTexture(const Host::GameImage& image)
{
    constexpr int kPlaceholderSize = 76;
    const size_t count = image.pixels.size() / sizeof(ColorRGBA32);
    Texture2D* texture = Texture2D::Create();
    if (count == 0)
        texture->InitTexture(kPlaceholderSize, kPlaceholderSize, kTextureFormatARGB32);
    else if (texture->InitTexture(image.width, image.height, kTextureFormatARGB32))
    {
        dynamic_array<ColorRGBA32> colors; // a texture begins with the lowest row
        // Rows are copied from last to first; three rows go in the order 2, 1, 0. The test comes
        // before the decrement, so the unsigned counter ends the loop at 0.
        for (size_t row = count / image.width; row-- > 0;)
        {
            const auto* first = reinterpret_cast<const ColorRGBA32*>(image.pixels.data()) + row * image.width;
            colors.insert(colors.end(), first, first + image.width);
        }
        texture->SetAllPixels32(0, colors.data(), colors.size());
    }
    texture->Apply();
    return GetOrCreateScriptingWrapper(texture);
}

// --- Dialogs ---

static int s_OpenDialogs;

static void TakeFocus()
{
    SetApplicationFocus(false);
}

bool ShowGameCenterDialog(const Host::GameDialog& dialog)
{
    Host::GameKit* kit = Host::GameKit::Get();
    const ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    const Host::View* view = screenManager ? screenManager->GetMainView() : nullptr;
    if (!kit || !kit->ShowDialog(dialog, view ? view->GetWindow() : nullptr, &GameCenterDialogClosed))
        return false;
    // Counted only once the dialog is really shown, because each count needs a
    // GameCenterDialogClosed to match it.
    ++s_OpenDialogs;
    if (Host::Application* application = Host::Application::Get())
        application->onBecameActive = &TakeFocus; // coming back to the application is not yet coming back to the game
    TakeFocus();
    return true;
}

void GameCenterDialogClosed()
{
    // With two dialogs open, closing the first leaves 1, and the game stays without focus until
    // the second closes.
    if (--s_OpenDialogs > 0)
        return;
    if (Host::Application* application = Host::Application::Get())
        application->onBecameActive = {};
    SetApplicationFocus(true);
}
