#pragma once

/// While the game's first scene is loaded, a headset shows a picture. It is a small scene of its own, with a camera
/// that follows the head, and lasts until the first scene has taken its place. Main thread only.
///
///     if (HasXRSplashImage())
///         BeginXRSplashScreen(true);    // UpdateXRSplashScreen does the rest, once a frame

bool HasXRSplashImage();

/// Shows the splash screen, unless there is one. With `followsHead`, the picture stays in front of the eyes.
void BeginXRSplashScreen(bool followsHead);
void UpdateXRSplashScreen();
/// Called when the display goes. The game begins at once.
void DestroyXRSplashScreen();
/// Ends the splash screen with the player, when no scene begins any more.
void EndXRSplashScreenWithPlayer();
