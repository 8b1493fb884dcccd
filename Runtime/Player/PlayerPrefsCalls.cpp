/*
 * Binds the preference functions to their script methods when the program starts. Most go straight
 * to PlayerPrefs; deleting everything takes a detour that tells listeners.
 */
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Player/PlayerPrefs.h"

// Listeners are called with false while the values still exist and with true once they are gone.
// Unlike the native function, this one also writes the result to the disk.
static void DeleteAll()
{
    GlobalCallbacks::Get().playerPrefsDeleted.Invoke(false);
    PlayerPrefs::DeleteAll();
    GlobalCallbacks::Get().playerPrefsDeleted.Invoke(true);
    PlayerPrefs::Sync();
}

static const CoreInternalCalls s_Calls(
    []
    {
        // Each name must match the script method's exactly.
        BindInternalCall<&PlayerPrefs::SetInt>("QuarnEngine.PlayerPrefs::TrySetInt");
        BindInternalCall<&PlayerPrefs::SetFloat>("QuarnEngine.PlayerPrefs::TrySetFloat");
        BindInternalCall<&PlayerPrefs::SetString>("QuarnEngine.PlayerPrefs::TrySetSetString");
        BindInternalCall<&PlayerPrefs::GetInt>("QuarnEngine.PlayerPrefs::GetInt");
        BindInternalCall<&PlayerPrefs::GetFloat>("QuarnEngine.PlayerPrefs::GetFloat");
        BindInternalCall<&PlayerPrefs::GetString>("QuarnEngine.PlayerPrefs::GetString");
        BindInternalCall<&PlayerPrefs::HasKey>("QuarnEngine.PlayerPrefs::HasKey");
        BindInternalCall<&PlayerPrefs::DeleteKey>("QuarnEngine.PlayerPrefs::DeleteKey");
        BindInternalCall<&DeleteAll>("QuarnEngine.PlayerPrefs::DeleteAll");
        BindInternalCall<&PlayerPrefs::Sync>("QuarnEngine.PlayerPrefs::Save");
    });
