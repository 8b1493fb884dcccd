#pragma once

// The scripting runtime's objects, classes and so on, as the engine holds them: plain addresses. Only Scripting.h says
// where the engine may look into them. Objects do not move. An address in native memory keeps nothing alive: that takes
// a ScriptingGCHandle.

struct TrenoxArray;
struct TrenoxClass;
struct TrenoxField;
struct TrenoxImage;
struct TrenoxMethod;
struct TrenoxObject;
struct TrenoxString;
struct TrenoxType;

using ScriptingArrayPtr = TrenoxArray*;
using ScriptingClassPtr = TrenoxClass*;
using ScriptingFieldPtr = TrenoxField*;
using ScriptingImagePtr = const TrenoxImage*;
using ScriptingMethodPtr = const TrenoxMethod*;
using ScriptingObjectPtr = TrenoxObject*;
using ScriptingStringPtr = TrenoxString*;
using ScriptingTypePtr = const TrenoxType*;
