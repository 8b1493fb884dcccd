/*
 * Binds every listed script call to a small function without parameters that returns a fixed
 * answer. The names are sorted into four tables by the kind of value the script expects back, and
 * BindCalls goes through the tables with one function for each. RegisterModule_AndroidJNI only
 * hands BindCalls to the module list, and the binding happens when that list calls it. The JNI
 * macro makes a string of its argument, so a misspelled name still compiles and simply binds a
 * name that no script asks for.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

// The way to Java that scripts have on Android. Elsewhere there is nothing behind it, and every call answers so.

#define JNI(name) "QuarnEngine.AndroidJNI::" #name

namespace
{
// clang-format off
/// Numbers, flags and objects.
constexpr const char* kAnswerZero[] = {
    "QuarnEngine.AndroidJNIHelper::get_debug", JNI(GetJavaVM), JNI(AttachCurrentThread), JNI(DetachCurrentThread),
    JNI(GetVersion), JNI(FindClass), JNI(FromReflectedMethod), JNI(FromReflectedField), JNI(ToReflectedMethod),
    JNI(ToReflectedField), JNI(GetSuperclass), JNI(IsAssignableFrom), JNI(Throw), JNI(ThrowNew),
    JNI(ExceptionOccurred), JNI(PushLocalFrame), JNI(PopLocalFrame), JNI(NewGlobalRef), JNI(NewWeakGlobalRef),
    JNI(NewLocalRef), JNI(IsSameObject), JNI(EnsureLocalCapacity), JNI(AllocObject), JNI(NewObjectA),
    JNI(GetObjectClass), JNI(IsInstanceOf), JNI(GetMethodID), JNI(GetFieldID), JNI(GetStaticMethodID),
    JNI(GetStaticFieldID), JNI(NewStringFromStr), JNI(NewString), JNI(NewStringUTF), JNI(GetStringLength),
    JNI(GetStringUTFLength), JNI(CallObjectMethodUnsafe), JNI(CallIntMethodUnsafe), JNI(CallBooleanMethodUnsafe),
    JNI(CallShortMethodUnsafe), JNI(CallSByteMethodUnsafe), JNI(CallCharMethodUnsafe), JNI(CallLongMethodUnsafe),
    JNI(GetObjectField), JNI(GetBooleanField), JNI(GetSByteField), JNI(GetCharField), JNI(GetShortField),
    JNI(GetIntField), JNI(GetLongField), JNI(CallStaticObjectMethodUnsafe), JNI(CallStaticIntMethodUnsafe),
    JNI(CallStaticBooleanMethodUnsafe), JNI(CallStaticShortMethodUnsafe), JNI(CallStaticSByteMethodUnsafe),
    JNI(CallStaticCharMethodUnsafe), JNI(CallStaticLongMethodUnsafe), JNI(GetStaticObjectField),
    JNI(GetStaticBooleanField), JNI(GetStaticSByteField), JNI(GetStaticCharField), JNI(GetStaticShortField),
    JNI(GetStaticIntField), JNI(GetStaticLongField), JNI(ToBooleanArray), JNI(ToByteArray), JNI(ToSByteArray),
    JNI(ToCharArray), JNI(ToShortArray), JNI(ToIntArray), JNI(ToLongArray), JNI(ToFloatArray), JNI(ToDoubleArray),
    JNI(ToObjectArray), JNI(FromBooleanArray), JNI(FromByteArray), JNI(FromSByteArray), JNI(FromCharArray),
    JNI(FromShortArray), JNI(FromIntArray), JNI(FromLongArray), JNI(FromFloatArray), JNI(FromDoubleArray),
    JNI(FromObjectArray), JNI(GetArrayLength), JNI(NewBooleanArray), JNI(NewSByteArray), JNI(NewCharArray),
    JNI(NewShortArray), JNI(NewIntArray), JNI(NewLongArray), JNI(NewFloatArray), JNI(NewDoubleArray),
    JNI(NewObjectArray), JNI(GetBooleanArrayElement), JNI(GetSByteArrayElement), JNI(GetCharArrayElement),
    JNI(GetShortArrayElement), JNI(GetIntArrayElement), JNI(GetLongArrayElement), JNI(GetObjectArrayElement),
    JNI(NewDirectByteBuffer), JNI(GetDirectBufferCapacity), JNI(RegisterNativesAllocate),
    JNI(RegisterNativesAndFree), JNI(UnregisterNatives),
    "QuarnEngine.Android.AndroidAssetPacks::CoreQuarnAssetPacksDownloaded"};

// Kept apart from kAnswerZero because common 64-bit calling conventions return floating point
// values in another register than integers. Only calls that return the number itself belong here:
// GetFloatArrayElement does, while NewFloatArray returns an array and is listed with the objects.
constexpr const char* kAnswerZeroPoint[] = {
    JNI(CallFloatMethodUnsafe), JNI(CallDoubleMethodUnsafe), JNI(GetFloatField), JNI(GetDoubleField),
    JNI(CallStaticFloatMethodUnsafe), JNI(CallStaticDoubleMethodUnsafe), JNI(GetStaticFloatField),
    JNI(GetStaticDoubleField), JNI(GetFloatArrayElement), JNI(GetDoubleArrayElement)};

// Calls whose result is a string in scripts. NewString and its relatives are not among them, since
// they return a Java object, which is answered with zero.
constexpr const char* kAnswerEmptyText[] = {
    JNI(GetStringChars), JNI(GetStringUTFChars), JNI(CallStringMethodUnsafe), JNI(GetStringField),
    JNI(CallStaticStringMethodUnsafe), JNI(GetStaticStringField)};

// Calls without a result. RegisterNativesSet fits with its partners above: RegisterNativesAllocate
// has answered zero, so there is no memory to fill here and none for RegisterNativesAndFree to
// release.
constexpr const char* kAnswerNothing[] = {
    "QuarnEngine.AndroidJNIHelper::set_debug", JNI(ExceptionDescribe), JNI(ExceptionClear), JNI(FatalError),
    JNI(DeleteGlobalRef), JNI(DeleteWeakGlobalRef), JNI(DeleteLocalRef), JNI(CallVoidMethodUnsafe),
    JNI(SetStringField), JNI(SetObjectField), JNI(SetBooleanField), JNI(SetSByteField), JNI(SetCharField),
    JNI(SetShortField), JNI(SetIntField), JNI(SetLongField), JNI(SetFloatField), JNI(SetDoubleField),
    JNI(CallStaticVoidMethodUnsafe), JNI(SetStaticStringField), JNI(SetStaticObjectField),
    JNI(SetStaticBooleanField), JNI(SetStaticSByteField), JNI(SetStaticCharField), JNI(SetStaticShortField),
    JNI(SetStaticIntField), JNI(SetStaticLongField), JNI(SetStaticFloatField), JNI(SetStaticDoubleField),
    JNI(SetBooleanArrayElement), JNI(SetSByteArrayElement), JNI(SetCharArrayElement), JNI(SetShortArrayElement),
    JNI(SetIntArrayElement), JNI(SetLongArrayElement), JNI(SetFloatArrayElement), JNI(SetDoubleArrayElement),
    JNI(SetObjectArrayElement), JNI(RegisterNativesSet)};
// clang-format on

/// Binds the calls. They take all kinds of arguments, and look at none.
void BindCalls()
{
    // One 64-bit zero serves all widths: a caller that reads only a flag, a 32-bit number or a
    // pointer from it finds zero as well. So FindClass finds no class, and ExceptionOccurred
    // reports no exception.
    for (const char* name : kAnswerZero)
        BindInternalCall(name, [] { return uint64_t(0); });
    // The bits of 0.0 are all zero, so a caller that expects a float and reads only the lower half
    // gets 0 too.
    for (const char* name : kAnswerZeroPoint)
        BindInternalCall(name, [] { return 0.0; });
    // An empty string and not a null pointer.
    for (const char* name : kAnswerEmptyText)
        BindInternalCall(name, [] { return ""; });
    // Setters are ignored, so a getter called afterwards still gives its fixed answer.
    for (const char* name : kAnswerNothing)
        BindInternalCall(name, [] {});
}
} // namespace

void RegisterModule_AndroidJNI()
{
    // Static, so that the record outlives this call. It names no initialize or cleanup function,
    // as the answers need no state.
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
