#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/Rectf.h"

// Calls that scripts may make on every platform, though there is nothing behind them on this one.

#define FILE_CLASS "QuarnEngine.IO.File::"
// Joined to the literal after it at compile time, so COVERAGE "ResetAll" is one plain string and
// can stand in a list of const char*.
#define COVERAGE "QuarnEngine.TestTools.Coverage::"

namespace
{
/// Counts of file operations, which nobody takes.
void BindFileStatistics()
{
    // These answer false even after a script has passed true to the matching setters below.
    for (const char* name : {FILE_CLASS "GetRecordZeroSeeks", FILE_CLASS "GetMainThreadFileIORestriction"})
        BindInternalCall(name, [] { return false; });
    // The setters take the bool and forget it. They are bound so that a script which switches the
    // setting on or off runs on undisturbed.
    for (const char* name : {FILE_CLASS "SetRecordZeroSeeks", FILE_CLASS "SetMainThreadFileIORestriction"})
        BindInternalCall(name, [](bool) {});
    // The totals are 64-bit and stay at zero, so a script that subtracts an earlier reading from a
    // later one also gets zero.
    for (const char* name :
         {FILE_CLASS "GetTotalOpenCalls", FILE_CLASS "GetTotalCloseCalls", FILE_CLASS "GetTotalReadCalls",
          FILE_CLASS "GetTotalWriteCalls", FILE_CLASS "GetTotalSeekCalls", FILE_CLASS "GetTotalZeroSeekCalls",
          FILE_CLASS "GetTotalFilesOpened", FILE_CLASS "GetTotalFilesClosed", FILE_CLASS "GetTotalBytesRead",
          FILE_CLASS "GetTotalBytesWritten"})
        BindInternalCall(name, [] { return uint64_t(0); });
}

// Splits the coverage calls in two: the enabled property answers quietly, while calls that would
// have to fetch or reset data raise an exception.
void BindCoverage()
{
    // A script that checks this first sees false and can keep away from the calls below that raise
    // exceptions.
    BindInternalCall(COVERAGE "get_enabled", [] { return false; });
    BindInternalCall(COVERAGE "set_enabled", [](bool) {});
    // An empty result could pass for a real measurement of nothing covered, so these calls report
    // an error instead. They do it by filling the exception slot, not by a C++ throw.
    for (const char* name :
         {COVERAGE "GetSequencePointsFor_Internal", COVERAGE "ResetFor_Internal",
          COVERAGE "GetStatsFor_Internal_Injected", COVERAGE "GetStatsForAllCoveredMethods", COVERAGE "ResetAll"})
        BindInternalCall(name, [](ScriptingExceptionPtr* exception)
                         { *exception = CreateNotSupportedException("Coverage is not supported in Trenox."); });
}

/// Devices and systems that are elsewhere: touch keyboards, speech and cameras of another platform, other tools.
/// Nothing is read of the arguments.
void BindForeignDevices()
{
    // The shared lambda returns nothing, so only calls whose return value no script reads belong
    // in this list; a caller expecting a value would find whatever the return register happened to
    // hold. Memory that a script passes in to be filled stays as the script left it. In the names,
    // a slash separates a nested class from the class around it, as in
    // TouchScreenKeyboard/Android.
    for (const char* name :
         {"QuarnEngine.TouchScreenKeyboard::Internal_Destroy",
          "QuarnEngine.TouchScreenKeyboard::set_text",
          "QuarnEngine.TouchScreenKeyboard::set_hideInput",
          "QuarnEngine.TouchScreenKeyboard::set_active",
          "QuarnEngine.TouchScreenKeyboard::set_characterLimit",
          "QuarnEngine.TouchScreenKeyboard::GetSelection",
          "QuarnEngine.TouchScreenKeyboard::SetSelection",
          "QuarnEngine.TouchScreenKeyboard/Android::TouchScreenKeyboard_SetAndroidKeyboardConsumesOutsideTouches",
          "QuarnEngine.Windows.Speech.PhraseRecognitionSystem::Restart",
          "QuarnEngine.Windows.Speech.PhraseRecognitionSystem::Shutdown",
          "QuarnEngine.Windows.Speech.PhraseRecognizer::Start_Internal",
          "QuarnEngine.Windows.Speech.PhraseRecognizer::Stop_Internal",
          "QuarnEngine.Windows.Speech.PhraseRecognizer::Destroy",
          "QuarnEngine.Windows.Speech.PhraseRecognizer::DestroyThreaded",
          "QuarnEngine.Windows.Speech.DictationRecognizer::Start",
          "QuarnEngine.Windows.Speech.DictationRecognizer::Stop",
          "QuarnEngine.Windows.Speech.DictationRecognizer::Destroy",
          "QuarnEngine.Windows.Speech.DictationRecognizer::DestroyThreaded",
          "QuarnEngine.Windows.Speech.DictationRecognizer::SetAutoSilenceTimeoutSeconds",
          "QuarnEngine.Windows.Speech.DictationRecognizer::SetInitialSilenceTimeoutSeconds",
          "QuarnEngine.Windows.WebCam.PhotoCapture::StartPhotoMode_Internal_Injected",
          "QuarnEngine.Windows.WebCam.PhotoCapture::StopPhotoModeAsync",
          "QuarnEngine.Windows.WebCam.PhotoCapture::CapturePhotoToDisk_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCapture::CapturePhotoToMemory_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCapture::Dispose_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCapture::DisposeThreaded_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCaptureFrame::GetCameraToWorldMatrix_Injected",
          "QuarnEngine.Windows.WebCam.PhotoCaptureFrame::GetProjection_Injected",
          "QuarnEngine.Windows.WebCam.PhotoCaptureFrame::UploadImageDataToTexture_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCaptureFrame::CopyRawImageDataIntoBuffer_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCaptureFrame::Dispose_Internal",
          "QuarnEngine.Windows.WebCam.VideoCapture::Instantiate_Internal",
          "QuarnEngine.Windows.WebCam.VideoCapture::StartVideoMode_Internal_Injected",
          "QuarnEngine.Windows.WebCam.VideoCapture::StopVideoModeAsync",
          "QuarnEngine.Windows.WebCam.VideoCapture::StartRecordingVideoToDisk_Internal",
          "QuarnEngine.Windows.WebCam.VideoCapture::StopRecordingAsync",
          "QuarnEngine.Windows.WebCam.VideoCapture::Dispose_Internal",
          "QuarnEngine.Windows.WebCam.VideoCapture::DisposeThreaded_Internal"})
        BindInternalCall(name, [] {});
    // These calls return a bool, a number, an enum or a pointer. One 64-bit zero serves them all,
    // because it clears the full width of an integer return register, whichever part of it the
    // script's type reads. Creating calls such as PhraseRecognizer::CreateFromKeywords thus give
    // back zero in place of a handle.
    for (const char* name :
         {"QuarnEngine.TouchScreenKeyboard::TouchScreenKeyboard_InternalConstructorHelper",
          "QuarnEngine.TouchScreenKeyboard::IsRequiredToForceOpen",
          "QuarnEngine.TouchScreenKeyboard::get_hideInput",
          "QuarnEngine.TouchScreenKeyboard::get_active",
          "QuarnEngine.TouchScreenKeyboard::GetDone",
          "QuarnEngine.TouchScreenKeyboard::GetWasCanceled",
          "QuarnEngine.TouchScreenKeyboard::get_status",
          "QuarnEngine.TouchScreenKeyboard::get_characterLimit",
          "QuarnEngine.TouchScreenKeyboard::get_canGetSelection",
          "QuarnEngine.TouchScreenKeyboard::get_canSetSelection",
          "QuarnEngine.TouchScreenKeyboard::get_type",
          "QuarnEngine.TouchScreenKeyboard::get_visible",
          "QuarnEngine.TouchScreenKeyboard/Android::TouchScreenKeyboard_GetAndroidKeyboardConsumesOutsideTouches",
          "QuarnEngine.QuarnEventQueueSystem::GetGlobalEventQueue",
          "QuarnEngine.FrameDebugger::IsLocalEnabled",
          "QuarnEngine.FrameDebugger::IsRemoteEnabled",
          "QuarnEngine.Windows.Speech.PhraseRecognitionSystem::get_isSupported",
          "QuarnEngine.Windows.Speech.PhraseRecognitionSystem::get_Status",
          "QuarnEngine.Windows.Speech.PhraseRecognizer::IsRunning_Internal",
          "QuarnEngine.Windows.Speech.PhraseRecognizer::CreateFromKeywords",
          "QuarnEngine.Windows.Speech.PhraseRecognizer::CreateFromGrammarFile",
          "QuarnEngine.Windows.Speech.DictationRecognizer::GetStatus",
          "QuarnEngine.Windows.Speech.DictationRecognizer::Create",
          "QuarnEngine.Windows.WebCam.PhotoCapture::GetSupportedResolutions_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCapture::Instantiate_Internal",
          "QuarnEngine.Windows.WebCam.PhotoCapture::GetUnsafePointerToVideoDeviceController",
          "QuarnEngine.Windows.WebCam.PhotoCaptureFrame::GetUnsafePointerToBuffer",
          "QuarnEngine.Windows.WebCam.VideoCapture::GetSupportedResolutions_Internal",
          "QuarnEngine.Windows.WebCam.VideoCapture::GetSupportedFrameRatesForResolution_Internal",
          "QuarnEngine.Windows.WebCam.VideoCapture::get_IsRecording",
          "QuarnEngine.Windows.WebCam.VideoCapture::GetUnsafePointerToVideoDeviceController",
          "QuarnEngine.XR.Tango.TangoInputTracking::Internal_TryGetPoseAtTime"})
        BindInternalCall(name, [] { return uint64_t(0); }); // also for false, and for null
    // Floats need a lambda of their own: common 64-bit calling conventions return them in a
    // floating-point register, which an integer zero would leave untouched.
    for (const char* name : {"QuarnEngine.Windows.Speech.DictationRecognizer::GetAutoSilenceTimeoutSeconds",
                             "QuarnEngine.Windows.Speech.DictationRecognizer::GetInitialSilenceTimeoutSeconds"})
        BindInternalCall(name, [] { return 0.0F; });
    // Text has its own group, too. From the list of zeros these calls would give null, where a
    // script may go on to use the string without a check.
    for (const char* name :
         {"QuarnEngine.TouchScreenKeyboard::get_text", "QuarnEngine.Windows.CrashReporting::get_crashReportFolder"})
        BindInternalCall(name, [] { return ""; });
    // A rectangle holds four numbers, more than a single 64-bit zero can stand for, so this call
    // returns a whole Rectf.
    BindInternalCall("QuarnEngine.TouchScreenKeyboard::get_area_Injected", [] { return Rectf(0, 0, 0, 0); });
}

// The three groups bind different names and share nothing, so their order is free. A new group
// must be called from here, or its names stay unbound.
const CoreInternalCalls s_Calls(
    []
    {
        BindFileStatistics();
        BindCoverage();
        BindForeignDevices();
    });
} // namespace
