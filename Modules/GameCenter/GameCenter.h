#pragma once

#include "Host/GameKit.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingArguments.h"

#include <memory>

// What the parts of Game Center share. Scripts ask for something, and get the answer through static methods of their
// class GameCenterPlatform: at once, or at the end of a frame when the method goes on to a callback of the script's
// own.
//
//     QueueGameCenterCall("ScoreCallbackWrapper", [callback, isReported](ScriptingArguments& arguments) {
//         arguments.AddObject(callback.Get());
//         arguments.AddInt(isReported);
//     });
//
// Any thread may call these, unless it says otherwise: the service answers on threads of its own.

constexpr char kGameCenterAssembly[] = "QuarnEngine.GameCenterModule.dll";
constexpr char kGameCenterNamespace[] = "QuarnEngine.SocialPlatforms.GameCenter";
#define GAME_CENTER_PLATFORM "QuarnEngine.SocialPlatforms.GameCenter.GameCenterPlatform::"

/// A script object that lives as long as any copy of this.
class KeptScriptObject
{
public:
    KeptScriptObject() = default;
    explicit KeptScriptObject(ScriptingObjectPtr object);

    ScriptingObjectPtr Get() const { return m_Object.get(); }

private:
    std::shared_ptr<TrenoxObject> m_Object;
};

using AddGameCenterArguments = std::function<void(ScriptingArguments&)>;
void CallGameCenterPlatform(const char* method, const AddGameCenterArguments& addArguments);

/// Calls a method of scripts at the end of a frame. Calls wait for each other: there is one a frame.
void QueueGameCenterCall(const char* method, AddGameCenterArguments addArguments);
void ExecuteGameCenterCallbacks(); ///< main thread
void ForgetGameCenterCallbacks();

/// Returns null for an empty text.
ScriptingStringPtr ToScriptingStringOrNull(const std::string& text);

/// Reads an array of strings. Null stands for none.
std::vector<std::string> ToGameKitTexts(ScriptingArrayPtr array);

/// Makes a texture for scripts, which is grey without an image.
ScriptingObjectPtr CreateGameCenterTexture(const Host::GameImage& image);

// --- Dialogs. As long as there is one, the game does not have the focus. Main thread. ---

/// Returns false when the dialog cannot be shown.
bool ShowGameCenterDialog(const Host::GameDialog& dialog);
void GameCenterDialogClosed();

// --- What scripts may call ---

void BindGameCenterPlayers();
void BindGameCenterAchievements();
void BindGameCenterScores();
