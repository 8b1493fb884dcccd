/*
 * Lets scripts simplify a line held in a list, in 2D and 3D, and get back either the indices of
 * the kept points or the points themselves. Both calls run GetPointsToKeep; the second then looks
 * up each index in the same list.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/LineUtility.h"

// A macro, so that it joins with the literals after it into one name.
#define LINE_UTILITY "QuarnEngine.LineUtility"

namespace
{
using PointList = Required<ScriptingObjectPtr, "points">;

template <class T, auto kGenerate>
dynamic_array<int32_t> GetPointsToKeep(ScriptingObjectPtr points, float tolerance)
{
    const ScriptingListData& list = GetScriptingObjectData<ScriptingListData>(points);
    dynamic_array<int32_t> kept(kMemTempAlloc);
    // The list's own size is the count, since the array behind a list may have spare elements at
    // its end.
    kGenerate(GetScriptingArrayElements<T>(list.items), size_t(list.size), tolerance, kept);
    return kept;
}

template <class T, auto kGenerate>
void Bind(const char* indicesName, const char* pointsName)
{
    // The generator is a template argument, so neither lambda has to capture anything.
    BindInternalCall(indicesName, [](PointList points, float tolerance, ListResults<int32_t, "pointsToKeep"> results)
                     { results.Fill(GetPointsToKeep<T, kGenerate>(points, tolerance)); });
    BindInternalCall(pointsName,
                     [](PointList points, float tolerance, ListResults<T, "simplifiedPoints"> results)
                     {
                         dynamic_array<T> simplified(kMemTempAlloc); // both lists may be the same
                         for (const int32_t index : GetPointsToKeep<T, kGenerate>(points, tolerance))
                             simplified.push_back(GetScriptingArrayElements<T>(
                                 GetScriptingObjectData<ScriptingListData>(points).items)[index]);
                         results.Fill(simplified);
                     });
}

const CoreInternalCalls s_Calls(
    []
    {
        Bind<Vector2f, &LineUtility::GeneratePointsToKeep2D>(LINE_UTILITY "::GeneratePointsToKeep2D",
                                                             LINE_UTILITY "::GenerateSimplifiedPoints2D");
        Bind<Vector3f, &LineUtility::GeneratePointsToKeep3D>(LINE_UTILITY "::GeneratePointsToKeep3D",
                                                             LINE_UTILITY "::GenerateSimplifiedPoints3D");
    });
} // namespace
