#pragma once

#include "Runtime/Math/ColorRGBAf.h"

#include <cstdint>

// What the player shows while its first scene loads: the logos of the player settings, one after another, before a
// background that fades out in the end. Scripts may show it again, and from any moment. Main thread only.
//
//     BeginSplashScreen(false);
//     ...
//     UpdateSplashScreenFrame(); // in every frame, above all else
//
// Provisional: there is only the background's colour. Its image, the logos and the fading need sprites and shaders, so
// the player starts without all that.

/// Those who listen to GlobalCallbacks::splashScreenStageChanged know the numbers.
enum SplashScreenStage : int32_t
{
    kSplashScreenNotStarted = 0,
    kSplashScreenShowsLogos = 1,
    kSplashScreenFadesOut = 2, ///< over the running game
    kSplashScreenFinished = 3,
};
SplashScreenStage GetSplashScreenStage();

/// Also anew. For scripts it is drawn even in frames that show nothing else.
void BeginSplashScreen(bool forScripts);
/// For scripts: begins, and goes to a moment, in seconds.
void SetSplashScreenTime(float time);
void BeginSplashScreenFade();
void CancelSplashScreen();

/// Also true when the project has none.
bool IsSplashScreenFinished();

/// The project's colour, made darker or lighter for the logos to stand out, as far as the project wants it.
ColorRGBAf GetSplashScreenBackgroundColor();

/// False when this frame shows nothing.
bool DrawSplashScreen(bool clearScreen);
void UpdateSplashScreenFrame();
