/*
 * Binds the splash screen's functions to the names by which scripts call them; Begin and Draw go
 * through lambdas, which fill in the arguments that scripts do not pass, while the others are
 * bound as they are.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Player/SplashScreen.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Rendering.SplashScreen::Begin", [] { BeginSplashScreen(true); });
        BindInternalCall("QuarnEngine.Rendering.SplashScreen::Draw",
                         [] { DrawSplashScreen(!IsSplashScreenFadingOrDone()); });
        BindInternalCall<&IsSplashScreenFinished>("QuarnEngine.Rendering.SplashScreen::get_isFinished");
        BindInternalCall<&CancelSplashScreen>("QuarnEngine.Rendering.SplashScreen::CancelSplashScreen");
        BindInternalCall<&BeginSplashScreenFade>("QuarnEngine.Rendering.SplashScreen::BeginSplashScreenFade");
        BindInternalCall<&SetSplashScreenTime>("QuarnEngine.Rendering.SplashScreen::SetTime");
    });
