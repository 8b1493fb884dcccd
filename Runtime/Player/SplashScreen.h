#pragma once

#include <cstdint>

// The splash screen, which the player shows while its first scene loads: the logos of the player settings, one after
// another, before a background that fades out over the running game. Scripts may show it again, and from any moment.
// Main thread only.
//
//     BeginSplashScreen(false);
//     ...
//     UpdateSplashScreenFrame(); // in every frame, above all else

/// Those who listen to GlobalCallbacks::splashScreenStageChanged know the numbers.
enum SplashScreenStage : int32_t
{
    kSplashScreenNotStarted = 0,
    kSplashScreenShowingLogos = 1,
    kSplashScreenFadingOut = 2,
    kSplashScreenFinished = 3,
};

/// Starts it from the beginning. What scripts have started is drawn even in frames that show nothing else.
void BeginSplashScreen(bool startedByScript);
/// Begins the splash screen for scripts, and goes to a moment, in seconds.
void SetSplashScreenTime(float time);
void BeginSplashScreenFade();
/// Ends it at once, without fading.
void CancelSplashScreen();

/// Returns true also when the project has none.
bool IsSplashScreenFinished();
/// From then on, the game can be seen behind it.
bool IsSplashScreenFadingOrDone();

/// Returns false when this frame shows nothing.
bool DrawSplashScreen(bool clearScreen);
/// Draws what is due. In the end the images may be unloaded, like all that is unused.
void UpdateSplashScreenFrame();
