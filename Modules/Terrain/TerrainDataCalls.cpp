/*
 * Binds the names that scripts call on terrain data and its prototypes to engine functions.
 * BindTerrainDataCalls registers them group by group; a bound call then receives a TerrainData,
 * picks its heightmap, splat, tree or detail part and hands the work on. What stands between is
 * conversion and checking: rectangles, array lengths and tree indices are tested before a part is
 * touched, and failures go back through an exception pointer, not a C++ throw. Prototypes cross as
 * script objects and are copied field by field through structs that mirror their memory. The
 * terrain's state stays in TerrainData; this layer only looks up script classes.
 */
#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Modules/Terrain/Terrain.h"
#include "Modules/Terrain/TerrainCalls.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/MultidimensionalArrays.h"
#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Mono/ScriptingClassTable.h"

#include <algorithm>

// A macro and not a constant, because the bindings below join it to a following literal at compile
// time: DATA "::AddTree" becomes "QuarnEngine.TerrainData::AddTree".
#define DATA "QuarnEngine.TerrainData"

namespace
{
/// The lowest and the highest place of a patch.
struct PatchExtents
{
    // Must stay exactly two floats with min first. GetPatchMinMaxHeights and
    // OverrideMinMaxPatchHeights view a flat run of floats as an array of this struct and back, so
    // another field or another order would shift every value after it.
    float min, max;
};

// Script classes looked up by name and kept together, so that calls read a field and do no search.
// A class added here needs both a field and a line in Find.
struct TerrainScriptingClasses
{
    void Find()
    {
        // Fixes the module and the namespace, so the lines below differ only in the class name.
        // Those names are strings, so a class renamed on the script side shows up at run time and
        // not when compiling.
        const auto find = [](const char* name)
        { return FindScriptingClass("QuarnEngine.TerrainModule.dll", "QuarnEngine", name); };
        detailInstanceTransform = find("DetailInstanceTransform");
        detailPrototype = find("DetailPrototype");
        patchExtents = find("PatchExtents");
        splatPrototype = find("SplatPrototype");
        treeInstance = find("TreeInstance");
        treePrototype = find("TreePrototype");
    }

    ScriptingClassPtr detailInstanceTransform;
    ScriptingClassPtr detailPrototype;
    ScriptingClassPtr patchExtents;
    ScriptingClassPtr splatPrototype;
    ScriptingClassPtr treeInstance;
    ScriptingClassPtr treePrototype;
};

// The one way in to the table for this code; callers get a const reference and so cannot change
// the entries.
const TerrainScriptingClasses& GetClasses()
{
    return ScriptingClassTable<TerrainScriptingClasses>::Get();
}
} // namespace

// These specialisations stand between two blocks of the unnamed namespace because a specialisation
// must be declared in a namespace that encloses its template. They must also come before the first
// use for the same type, or the compiler would already have instantiated the general template.
template <>
ScriptingClassPtr GetScriptingClassOf<DetailInstanceTransform>()
{
    return GetClasses().detailInstanceTransform;
}
template <>
ScriptingClassPtr GetScriptingClassOf<TreeInstance>()
{
    return GetClasses().treeInstance;
}

namespace
{
// --- Prototypes: objects of scripts, whose fields lie as here ---

struct ScriptTreePrototype
{
    // Order and sizes of these fields must match the script class, since GetScriptingObjectData
    // gives a view of the object's own memory and nothing is looked up by name.
    ScriptingObjectPtr prefab;
    float bendFactor;
    int32_t navMeshLod;
};

struct ScriptDetailPrototype
{
    ScriptingObjectPtr prototype;
    ScriptingObjectPtr prototypeTexture;
    ColorRGBAf healthyColor, dryColor;
    float minWidth, maxWidth, minHeight, maxHeight;
    int32_t noiseSeed;
    float noiseSpread, holeTestRadius, density;
    DetailRenderMode renderMode;
    int32_t usePrototypeMesh, useInstancing, useDensityScaling;
    float alignToGround, positionJitter, targetCoverage;
};
// Guards the layout: two references of 8 bytes (16), two colours (48), four sizes (64), the seed
// (68), three floats (80), the render mode (84), three integers (96) and two floats end at 104. A
// field added, dropped or resized before the last one breaks the build here, where it would
// otherwise mix up values silently.
static_assert(offsetof(ScriptDetailPrototype, targetCoverage) == 104);

struct ScriptSplatPrototype
{
    // As with the other mirrors, the order is that of the script object's memory. No assertion
    // covers this struct, so a change has to be compared with the script class by hand.
    ScriptingObjectPtr texture;
    ScriptingObjectPtr normalMap;
    Vector2f tileSize, tileOffset;
    Vector4f specularMetallic;
    float smoothness;
};

// The two overloads of CopyReference are what lets one field list serve both ways: the argument
// types choose between wrapper to PPtr and PPtr to wrapper. Only the instance ID is carried over,
// so the object itself is not copied.
template <class T>
void CopyReference(ScriptingObjectPtr wrapper, PPtr<T>& reference)
{
    reference = PPtr<T>(GetInstanceIDFromScriptingWrapper(wrapper));
}
template <class T>
void CopyReference(const PPtr<T>& reference, ScriptingObjectPtr& slot)
{
    // The slot is a field inside a script object, so it is written with StoreScriptingReference
    // and not by plain assignment, as the error message in ValidatePrototype is.
    StoreScriptingReference(&slot, ScriptingWrapperForInstanceID(reference.GetInstanceID()));
}

// One list of fields for both ways: `to` gets what `from` has.

template <class From, class To>
void CopyTreePrototype(From& from, To& to)
{
    // Both sides need the same member names, since this body is compiled once for reading from a
    // script object and once for writing to it. `From` is deduced as const when the engine's
    // prototype is the source.
    CopyReference(from.prefab, to.prefab);
    to.bendFactor = from.bendFactor;
    to.navMeshLod = from.navMeshLod;
}

template <class From, class To>
void CopyDetailPrototype(From& from, To& to)
{
    // A field missing from this list would be lost in both directions without any error, so a new
    // one belongs here, in ScriptDetailPrototype and in DetailPrototype together.
    CopyReference(from.prototype, to.prototype);
    CopyReference(from.prototypeTexture, to.prototypeTexture);
    to.healthyColor = from.healthyColor;
    to.dryColor = from.dryColor;
    to.minWidth = from.minWidth;
    to.maxWidth = from.maxWidth;
    to.minHeight = from.minHeight;
    to.maxHeight = from.maxHeight;
    to.noiseSeed = from.noiseSeed;
    to.noiseSpread = from.noiseSpread;
    to.holeTestRadius = from.holeTestRadius;
    to.density = from.density;
    to.renderMode = from.renderMode;
    to.usePrototypeMesh = from.usePrototypeMesh;
    to.useInstancing = from.useInstancing;
    to.useDensityScaling = from.useDensityScaling;
    to.alignToGround = from.alignToGround;
    to.positionJitter = from.positionJitter;
    to.targetCoverage = from.targetCoverage;
}

template <class From, class To>
void CopySplatPrototype(From& from, To& to)
{
    CopyReference(from.texture, to.texture);
    CopyReference(from.normalMap, to.normalMap);
    to.tileSize = from.tileSize;
    to.tileOffset = from.tileOffset;
    to.specularMetallic = from.specularMetallic;
    to.smoothness = from.smoothness;
}

// FromScript and ToScript are overloaded by prototype type, so that the templates below can
// convert any of the three kinds without knowing which one they hold. Each only pairs the mirror
// struct with its field list; neither tests the object for null, so callers do that first.
void FromScript(ScriptingObjectPtr object, TreePrototype& prototype)
{
    CopyTreePrototype(GetScriptingObjectData<ScriptTreePrototype>(object), prototype);
}
void FromScript(ScriptingObjectPtr object, DetailPrototype& prototype)
{
    CopyDetailPrototype(GetScriptingObjectData<ScriptDetailPrototype>(object), prototype);
}
void FromScript(ScriptingObjectPtr object, SplatPrototype& prototype)
{
    CopySplatPrototype(GetScriptingObjectData<ScriptSplatPrototype>(object), prototype);
}

void ToScript(const TreePrototype& prototype, ScriptingObjectPtr object)
{
    CopyTreePrototype(prototype, GetScriptingObjectData<ScriptTreePrototype>(object));
}
void ToScript(const DetailPrototype& prototype, ScriptingObjectPtr object)
{
    CopyDetailPrototype(prototype, GetScriptingObjectData<ScriptDetailPrototype>(object));
}
void ToScript(const SplatPrototype& prototype, ScriptingObjectPtr object)
{
    CopySplatPrototype(prototype, GetScriptingObjectData<ScriptSplatPrototype>(object));
}

// Makes a new script array with one new object for each prototype. Scripts therefore get copies:
// changing an element does nothing to the terrain until the array is assigned back through the
// property.
template <class Prototype>
ScriptingArrayPtr PrototypesToScript(const dynamic_array<Prototype>& prototypes, ScriptingClassPtr elementClass)
{
    const ScriptingArrayPtr array = scripting_array_new(elementClass, prototypes.size());
    for (size_t i = 0; i < prototypes.size(); ++i)
    {
        const ScriptingObjectPtr object = scripting_object_new(elementClass);
        // Stored before it is filled, so the array already refers to the object while ToScript
        // asks for the wrappers of its references.
        SetScriptingArrayElement(array, uint32_t(i), object);
        ToScript(prototypes[i], object);
    }
    return array;
}

/// Calls `set` with all of them, unless one is missing.
template <class Prototype, class Function>
void SetPrototypes(std::span<const ScriptingObjectPtr> objects, ScriptingExceptionPtr* exception, Function set)
{
    // Everything is converted into this temporary list first and `set` runs once at the end. A
    // null element thus leaves the terrain as it was, even if the elements before it were fine.
    dynamic_array<Prototype> prototypes(kMemTempAlloc);
    for (const ScriptingObjectPtr object : objects)
    {
        // The size of the list doubles as the index of the current element, since one prototype is
        // added per object. With {a, b, null} two have been added when the null is met, so the
        // message names element 2.
        if (!object)
        {
            *exception = CreateNullReferenceExceptionFormat("Element %d is null", int32_t(prototypes.size()));
            return;
        }
        // Adds a default prototype and fills it in place through the returned reference.
        FromScript(object, prototypes.emplace_back());
    }
    set(prototypes);
}

// The validator is a template argument, so each prototype type gets its own plain function that
// can be bound by address. The result is false both for a prototype that fails and for a null
// object, but only the latter sets an exception.
template <class Prototype, bool (*kValidate)(const Prototype&, core::string&)>
bool ValidatePrototype(ScriptingObjectPtr object, ScriptingStringPtr* errorMessage, ScriptingExceptionPtr* exception)
{
    core::string message;
    bool isValid = false;
    if (object)
    {
        // The message goes both ways: the caller's text is read first and handed to the validator,
        // which may change it. A null pointer means that the caller wants no text, and then it is
        // neither read nor stored.
        if (errorMessage)
            message = ScriptingStringToCppString(*errorMessage);
        Prototype prototype;
        FromScript(object, prototype);
        isValid = kValidate(prototype, message);
    }
    else
        *exception = CreateArgumentNullException("prototype");
    if (errorMessage)
        StoreScriptingReference(errorMessage, scripting_string_new(message));
    return isValid;
}

void BindPrototypes()
{
    BindInternalCall<&ValidatePrototype<TreePrototype, &ValidateTreePrototype>>(
        "QuarnEngine.TreePrototype::ValidateTreePrototype");
    BindInternalCall<&ValidatePrototype<DetailPrototype, &ValidateDetailPrototype>>(
        "QuarnEngine.DetailPrototype::ValidateDetailPrototype");

    // Getter and setter are written out because the list is a field of the database, whereas its
    // setter is a method with its own work to do. The setter goes through SetPrototypes, so one
    // null element refuses the whole assignment.
    BindProperty<[](TerrainData& self)
                 { return PrototypesToScript(self.GetTreeDatabase().m_TreePrototypes, GetClasses().treePrototype); },
                 [](TerrainData& self, std::span<const ScriptingObjectPtr> objects, ScriptingExceptionPtr* exception)
                 {
                     SetPrototypes<TreePrototype>(objects, exception,
                                                  [&](const auto& prototypes)
                                                  { self.GetTreeDatabase().SetPrototypes(prototypes); });
                 }>(DATA, "treePrototypes");
    BindProperty<[](TerrainData& self) {
        return PrototypesToScript(self.GetDetailDatabase().m_DetailPrototypes, GetClasses().detailPrototype);
    },
                 [](TerrainData& self, std::span<const ScriptingObjectPtr> objects, ScriptingExceptionPtr* exception)
                 {
                     SetPrototypes<DetailPrototype>(objects, exception,
                                                    [&](const auto& prototypes)
                                                    { self.GetDetailDatabase().SetDetailPrototypes(prototypes); });
                 }>(DATA, "detailPrototypes");
    BindInternalCall(DATA "::RefreshPrototypes",
                     [](TerrainData& self)
                     {
                         // One call from scripts refreshes both databases, details first and trees
                         // after.
                         self.GetDetailDatabase().RefreshPrototypes();
                         self.GetTreeDatabase().RefreshPrototypes();
                     });
}

// --- Rectangles of numbers ---

/// Returns null, or what is wrong with it. `valuesEach` are the values for each place.
ScriptingExceptionPtr CheckRectangle(const RectInt& rectangle, int32_t side)
{
    // The sum is taken in 64 bits, so a large `first` plus a large `count` cannot wrap round to a
    // small number and pass. With a side of 513, first 500 and count 13 reach exactly 513 and fit,
    // while count 14 does not. A count of 0 fits even at first 513.
    const auto fits = [side](int32_t first, int32_t count)
    { return first >= 0 && count >= 0 && int64_t(first) + count <= side; };
    if (fits(rectangle.x, rectangle.width) && fits(rectangle.y, rectangle.height))
        return nullptr;
    return CreateArgumentException("The rectangle (%d, %d) of %d x %d is not within %d x %d.", rectangle.x, rectangle.y,
                                   rectangle.width, rectangle.height, side, side);
}

// Run this only after CheckRectangle or CheckSize: a negative width would turn into a huge size_t
// here. The callers keep that order with `&&`, which stops at the first exception. For 2 x 3
// places with 4 values each, 24 elements are needed; a longer array is accepted and its rest
// ignored.
ScriptingExceptionPtr CheckLength(const RectInt& rectangle, size_t valuesEach, size_t length)
{
    const size_t needed = size_t(rectangle.width) * size_t(rectangle.height) * valuesEach;
    return length >= needed
               ? nullptr
               : CreateArgumentException("The array has %zu elements, but the rectangle needs %zu.", length, needed);
}

/// Checks a rectangle that may reach beyond the border.
ScriptingExceptionPtr CheckSize(int32_t width, int32_t height)
{
    // The area is limited as well as the sides, again in 64 bits: 65536 x 32768 is 2147483648, one
    // more than INT32_MAX, and is refused. Zero is allowed and gives an empty rectangle.
    const bool fits = width >= 0 && height >= 0 && int64_t(width) * height <= INT32_MAX;
    return fits ? nullptr : CreateArgumentException("There is no rectangle of %d x %d.", width, height);
}

ScriptingArrayPtr GetHeights(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height,
                             ScriptingExceptionPtr* exception)
{
    // The assignment inside the condition is meant: the check's result is stored for the caller
    // and tested at once, and null means that all is well. The other calls with rectangles use the
    // same form.
    if ((*exception = CheckSize(width, height)))
        return nullptr;
    // Height comes first, so scripts index as [row, column]. The last index varies fastest in
    // memory, which is why a single pointer can simply be moved on through the nested loops.
    const ScriptingArrayPtr array = CreateMultidimensionalArray<float>(height, width);
    const std::span<const int16_t> samples = self.GetHeightmap().GetSamples();
    float* heights = GetScriptingArrayElements<float>(array);
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column)
        {
            const int64_t index = int64_t(x) + column + (int64_t(y) + row) * self.GetHeightmap().GetResolution();
            // Turns stored 16-bit samples into fractions of the full height, so a sample of
            // kMaxHeight reads as about 1. A heightmap without samples reads as 0 everywhere.
            constexpr float kStep = 1.0F / Heightmap::kMaxHeight;
            *heights++ = samples.empty()
                             ? 0
                             : samples[size_t(std::clamp<int64_t>(index, 0, int64_t(samples.size()) - 1))] * kStep;
        }
    return array;
}

// One body for both bound names; the template argument becomes the last argument of
// Heightmap::SetHeights. Unlike GetHeights, writing demands that the whole rectangle lies within
// the samples, and nothing is written if either check fails.
template <bool kDelayLOD>
void SetHeights(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height, std::span<const float> heights,
                ScriptingExceptionPtr* exception)
{
    const RectInt samples(x, y, width, height);
    if (!(*exception = CheckRectangle(samples, self.GetHeightmap().GetResolution())) &&
        !(*exception = CheckLength(samples, 1, heights.size())))
        self.GetHeightmap().SetHeights(samples, heights.data(), kDelayLOD);
}

void GetInterpolatedHeights(TerrainData& self, std::span<float> results, int32_t stride, int32_t xOffset,
                            int32_t yOffset, int32_t columns, int32_t rows, float x, float y, float xStep, float yStep,
                            ScriptingExceptionPtr* exception)
{
    // An empty request is no error and leaves the results untouched. Returning here also means
    // that `rows - 1` below is never negative.
    if (columns <= 0 || rows <= 0)
        return;
    // The place just after the last value written. With yOffset 1, rows 3, stride 10, xOffset 2
    // and columns 4, writing starts at 12, the last row starts at 32 and `end` is 36, so 36
    // elements are enough; the last row need not be filled up to the stride.
    const int64_t end = (int64_t(yOffset) + rows - 1) * stride + xOffset + columns;
    if (stride < 0 || xOffset < 0 || yOffset < 0 || end > int64_t(results.size()))
        *exception = CreateArgumentException("The array is too short for the heights.");
    else
        self.GetHeightmap().GetInterpolatedHeights(&results[size_t(yOffset) * size_t(stride) + size_t(xOffset)], stride,
                                                   columns, rows, {x, y}, {xStep, yStep});
}

ScriptingArrayPtr GetHoles(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height,
                           ScriptingExceptionPtr* exception)
{
    // Holes belong to the cells between samples, so there is one fewer on each side: 513 samples
    // span 512 cells. All the hole calls use this smaller side.
    if ((*exception = CheckRectangle({x, y, width, height}, self.GetHeightmap().GetResolution() - 1)))
        return nullptr;
    const ScriptingArrayPtr array = CreateMultidimensionalArray<bool>(height, width);
    // The sense is reversed on the way out: scripts see true where there is ground and false where
    // there is a hole, while Heightmap::IsHole says the opposite.
    bool* solid = GetScriptingArrayElements<bool>(array);
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column)
            *solid++ = !self.GetHeightmap().IsHole(x + column, y + row);
    return array;
}

/// Trees over new holes go with the notice, which comes later with `kDelayLOD`.
template <bool kDelayLOD>
void SetHoles(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height, std::span<const bool> solid,
              ScriptingExceptionPtr* exception)
{
    // Takes the same sense as GetHoles returns, true for solid ground, and passes it on without
    // reversing it.
    const RectInt cells(x, y, width, height);
    if (!(*exception = CheckRectangle(cells, self.GetHeightmap().GetResolution() - 1)) &&
        !(*exception = CheckLength(cells, 1, solid.size())))
        self.GetHeightmap().SetHoles(cells, solid.data(), kDelayLOD);
}

ScriptingArrayPtr GetDetailLayer(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height, int32_t layer,
                                 ScriptingExceptionPtr* exception)
{
    // Only the size is checked, because this rectangle may reach beyond the border. The size must
    // be known to be good before the array is made from it.
    if ((*exception = CheckSize(width, height)))
        return nullptr;
    const ScriptingArrayPtr array = CreateMultidimensionalArray<int32_t>(height, width);
    self.GetDetailDatabase().GetLayer({x, y, width, height}, layer, GetScriptingArrayElements<int32_t>(array));
    return array;
}

void SetDetailLayer(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height, int32_t layer,
                    std::span<const int32_t> amounts, ScriptingExceptionPtr* exception)
{
    const RectInt samples(x, y, width, height);
    // The size check has to come first, as CheckLength multiplies the sides as unsigned numbers.
    // The amounts are read row by row, one for each place.
    if (!(*exception = CheckSize(width, height)) && !(*exception = CheckLength(samples, 1, amounts.size())))
        self.GetDetailDatabase().SetLayers(samples, layer, amounts.data());
}

ScriptingArrayPtr GetAlphamaps(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height,
                               ScriptingExceptionPtr* exception)
{
    const SplatDatabase& splats = self.GetSplatDatabase();
    if ((*exception = CheckRectangle({x, y, width, height}, splats.GetAlphamapResolution())))
        return nullptr;
    // The third dimension is the layer, so the weights of one texel lie next to each other: 2 x 3
    // texels with 4 layers make 24 floats.
    const ScriptingArrayPtr array = CreateMultidimensionalArray<float>(height, width, splats.GetTerrainLayers().size());
    splats.GetAlphamaps({x, y, width, height}, GetScriptingArrayElements<float>(array));
    return array;
}

void SetAlphamaps(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height,
                  std::span<const float> weights, ScriptingExceptionPtr* exception)
{
    SplatDatabase& splats = self.GetSplatDatabase();
    const RectInt texels(x, y, width, height);
    // The length needed depends on the number of layers at the time of the call. An array fetched
    // before a layer was added is therefore too short afterwards and is refused.
    if (!(*exception = CheckRectangle(texels, splats.GetAlphamapResolution())) &&
        !(*exception = CheckLength(texels, splats.GetTerrainLayers().size(), weights.size())))
        splats.SetAlphamaps(texels, weights.data());
}

void BindRectangles()
{
    // The variants with and without delay are two instances of one template under two names, so a
    // change to the checks reaches both.
    BindInternalCall<&GetHeights>(DATA "::Internal_GetHeights");
    BindInternalCall<&SetHeights<false>>(DATA "::Internal_SetHeights");
    BindInternalCall<&SetHeights<true>>(DATA "::Internal_SetHeightsDelayLOD");
    BindInternalCall<&GetInterpolatedHeights>(DATA "::Internal_GetInterpolatedHeights");
    BindInternalCall<&GetHoles>(DATA "::Internal_GetHoles");
    BindInternalCall<&SetHoles<false>>(DATA "::Internal_SetHoles");
    BindInternalCall<&SetHoles<true>>(DATA "::Internal_SetHolesDelayLOD");
    BindInternalCall<&GetDetailLayer>(DATA "::GetDetailLayer");
    BindInternalCall<&SetDetailLayer>(DATA "::Internal_SetDetailLayer");
    BindInternalCall<&GetAlphamaps>(DATA "::Internal_GetAlphamaps");
    BindInternalCall<&SetAlphamaps>(DATA "::Internal_SetAlphamaps");
}

// --- What the parts of the data do by themselves ---

template <class Part>
Part& GetPart(TerrainData& data)
{
    // The branches return different types, so this must be `if constexpr`: the branches not taken
    // are dropped and not compiled for that Part. The last one has no test of its own, but a type
    // that is none of the four would still fail to compile, as a DetailDatabase does not convert
    // to it.
    if constexpr (std::is_same_v<Part, Heightmap>)
        return data.GetHeightmap();
    else if constexpr (std::is_same_v<Part, SplatDatabase>)
        return data.GetSplatDatabase();
    else if constexpr (std::is_same_v<Part, TreeDatabase>)
        return data.GetTreeDatabase();
    else
        return data.GetDetailDatabase();
}

/// A member function of a part, as one of the data.
template <auto kFunction, class Result, class Part, class... A>
constexpr auto OfPart(Result (Part::*)(A...))
{
    // The function comes in twice: as a template argument, so that the lambda captures nothing and
    // can itself be a template argument of BindProperty, and as a parameter, only so that Result,
    // Part and the argument types can be deduced. For &Heightmap::GetHeight this gives a function
    // that takes the TerrainData and the same arguments. The explicit return type keeps references
    // as references.
    return [](TerrainData& self, A... arguments) -> Result { return (GetPart<Part>(self).*kFunction)(arguments...); };
}
template <auto kFunction, class Result, class Part, class... A>
constexpr auto OfPart(Result (Part::*)(A...) const)
{
    // The same for const member functions, whose pointer type is a different one and would not
    // match the overload above.
    return [](TerrainData& self, A... arguments) -> Result { return (GetPart<Part>(self).*kFunction)(arguments...); };
}

template <auto kFunction>
void BindPart(const char* name)
{
    // Suits member functions whose arguments can go to the part as they are. Calls that need a
    // check or a conversion first are bound to a function of their own instead.
    BindInternalCall(name, OfPart<kFunction>(kFunction));
}
template <auto kGet, auto... kSet>
void BindPartProperty(const char* name)
{
    // An empty kSet passes only the getter, which makes the property read-only.
    BindProperty<OfPart<kGet>(kGet), OfPart<kSet>(kSet)...>(DATA, name);
}

// --- The ground ---

ScriptingArrayPtr GetPatchMinMaxHeights(TerrainData& self)
{
    const std::span<const float> heights = self.GetHeightmap().GetMinMaxPatchHeights();
    // The heightmap keeps minimum and maximum by turns in one run of floats, so half as many
    // structs come out: 32 floats make 16 extents.
    return StructArrayToScripting(reinterpret_cast<const PatchExtents*>(heights.data()), heights.size() / 2,
                                  GetClasses().patchExtents);
}

void OverrideMinMaxPatchHeights(TerrainData& self, std::span<const PatchExtents> extents)
{
    // The way back: each struct counts as two floats, so 16 extents are handed over as 32 values.
    self.GetHeightmap().OverrideMinMaxPatchHeights({&extents.data()->min, extents.size() * 2});
}

void CopyToHeightmap(TerrainData& self, const RectInt& source, int32_t x, int32_t y, Heightmap::SyncControl sync,
                     ScriptingExceptionPtr* exception)
{
    Heightmap& ground = self.GetHeightmap();
    // What is checked is the target: the source's size placed at (x, y) in the heightmap. The
    // source's own position refers to the active render texture and plays no part in this check.
    if (!(*exception = CheckRectangle({x, y, source.width, source.height}, ground.GetResolution())))
        ground.CopyActiveRenderTextureToHeightmap(source, x, y, sync);
}

void DirtyHeightmap(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height, Heightmap::SyncControl sync,
                    ScriptingExceptionPtr* exception)
{
    Heightmap& ground = self.GetHeightmap();
    // Checked against the samples, whereas DirtyHoles below checks against the cells, which are
    // one fewer on each side.
    if (!(*exception = CheckRectangle({x, y, width, height}, ground.GetResolution())))
        ground.DirtyHeightmapRegion({x, y, width, height}, sync);
}

void CopyToHoles(TerrainData& self, const RectInt& source, int32_t x, int32_t y, bool delayed,
                 ScriptingExceptionPtr* exception)
{
    Heightmap& ground = self.GetHeightmap();
    if (!(*exception = CheckRectangle({x, y, source.width, source.height}, ground.GetResolution() - 1)))
        ground.CopyActiveRenderTextureToHoles(source, x, y, delayed);
}

void DirtyHoles(TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height, bool delayed,
                ScriptingExceptionPtr* exception)
{
    Heightmap& ground = self.GetHeightmap();
    if (!(*exception = CheckRectangle({x, y, width, height}, ground.GetResolution() - 1)))
        ground.DirtyHolesRegion({x, y, width, height}, delayed);
}

bool IsHole(TerrainData& self, int32_t x, int32_t y)
{
    const Heightmap& ground = self.GetHeightmap();
    const auto cellCount = uint32_t(ground.GetResolution() - 1);
    // As unsigned numbers, negative coordinates become very large (-1 turns into 4294967295), so
    // one comparison covers both ends. Outside the cells the answer is simply false, with no
    // exception, and `&&` keeps the heightmap from being asked at all.
    return uint32_t(x) < cellCount && uint32_t(y) < cellCount && ground.IsHole(x, y);
}

void BindGround()
{
    using H = Heightmap;
    BindPartProperty<&H::GetHeightmapTexture>("heightmapTexture");
    BindPartProperty<&H::GetResolution, &H::SetResolution>("internalHeightmapResolution");
    BindPartProperty<&H::GetScale>("heightmapScale");
    BindPartProperty<&H::GetSize, &H::SetSize>("size");
    BindPartProperty<&H::GetBounds>("bounds");
    BindPart<&H::GetHeight>(DATA "::GetHeight");
    BindPart<&H::GetInterpolatedHeight>(DATA "::GetInterpolatedHeight");
    BindPart<&H::GetSteepness>(DATA "::GetSteepness");
    BindPart<&H::GetInterpolatedNormal>(DATA "::GetInterpolatedNormal_Injected");
    // A static function has no part to be called on, so OfPart cannot wrap it. The lambda takes
    // the terrain data and ignores it.
    BindInternalCall(DATA "::GetAdjustedSize", [](TerrainData&, int32_t size) { return H::GetAdjustedSize(size); });
    BindInternalCall<&GetPatchMinMaxHeights>(DATA "::GetPatchMinMaxHeights");
    BindInternalCall<&OverrideMinMaxPatchHeights>(DATA "::OverrideMinMaxPatchHeights");
    BindInternalCall(DATA "::GetMaximumHeightError",
                     [](TerrainData& self)
                     {
                         // One float per entry, unlike the extents above, so the count is passed
                         // on without halving.
                         const std::span<const float> errors = self.GetHeightmap().GetMaximumHeightErrors();
                         return StructArrayToScripting(errors.data(), errors.size(), GetScriptingClassOf<float>());
                     });
    BindPart<&H::OverrideMaximumHeightError>(DATA "::OverrideMaximumHeightError");
    BindInternalCall<&CopyToHeightmap>(DATA "::Internal_CopyActiveRenderTextureToHeightmap_Injected");
    BindInternalCall<&DirtyHeightmap>(DATA "::Internal_DirtyHeightmapRegion");
    BindPart<&H::SyncHeightmap>(DATA "::SyncHeightmap");

    BindPartProperty<&H::GetEnableHolesTextureCompression, &H::SetHolesTextureCompression>(
        "enableHolesTextureCompression");
    BindPart<&H::IsHolesTextureCompressed>(DATA "::IsHolesTextureCompressed");
    BindPart<&H::GetHolesTexture>(DATA "::GetHolesTexture");
    BindPart<&H::GetCompressedHolesTexture>(DATA "::GetCompressedHolesTexture");
    // Bound to the function above and not directly to Heightmap::IsHole, so that the test of the
    // coordinates comes first.
    BindInternalCall<&IsHole>(DATA "::Internal_IsHole");
    BindInternalCall<&CopyToHoles>(DATA "::Internal_CopyActiveRenderTextureToHoles_Injected");
    BindInternalCall<&DirtyHoles>(DATA "::Internal_DirtyHolesRegion");
    BindPart<&H::SyncHoles>(DATA "::Internal_SyncHoles");
}

// --- Details ---

template <auto kField>
void BindGrassSetting(const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<DetailDatabase>().*kField)>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>;
    // Reads and writes a field of DetailDatabase straight through its member pointer. The getter
    // returns a copy, and the setter takes classes by const reference and plain numbers by value.
    BindProperty<[](TerrainData& self) { return self.GetDetailDatabase().*kField; },
                 [](TerrainData& self, Argument value)
                 {
                     self.GetDetailDatabase().*kField = value;
                     // No method of the database runs when a field is written directly, so the
                     // change has to be reported here, on the terrain data that owns it.
                     ReportObjectChanged(&self);
                 }>(DATA, name);
}

dynamic_array<DetailInstanceTransform> ComputeDetailInstanceTransforms(TerrainData& self, int32_t patchX,
                                                                       int32_t patchY, int32_t layer, float density,
                                                                       AABB& bounds)
{
    dynamic_array<DetailInstanceTransform> transforms(kMemTempAlloc);
    // The database returns the bounds and fills the list, while scripts get the list as the result
    // and the bounds through the reference, so the two change places here.
    bounds = self.GetDetailDatabase().ComputeDetailInstanceTransforms(patchX, patchY, layer, density, transforms);
    return transforms;
}

void BindDetails()
{
    using D = DetailDatabase;
    BindGrassSetting<&D::m_WavingGrassStrength>("wavingGrassStrength");
    BindGrassSetting<&D::m_WavingGrassAmount>("wavingGrassAmount");
    BindGrassSetting<&D::m_WavingGrassSpeed>("wavingGrassSpeed");
    BindGrassSetting<&D::m_WavingGrassTint>("wavingGrassTint");
    // The detail grid is square, so width, height and resolution all read the same number.
    BindPartProperty<&D::GetResolution>("detailWidth");
    BindPartProperty<&D::GetResolution>("detailHeight");
    BindPartProperty<&D::GetResolution>("detailResolution");
    BindPartProperty<&D::GetLargestAmount>("maxDetailScatterPerRes");
    // Plain fields without a setter here: scripts change the resolution and the scatter mode
    // through the calls below, which go to methods of the database.
    BindProperty<[](TerrainData& self) { return self.GetDetailDatabase().m_PatchCount; }>(DATA, "detailPatchCount");
    BindProperty<[](TerrainData& self) { return self.GetDetailDatabase().m_PatchSamples; }>(DATA,
                                                                                            "detailResolutionPerPatch");
    BindProperty<[](TerrainData& self) { return self.GetDetailDatabase().m_DetailScatterMode; }>(DATA,
                                                                                                 "detailScatterMode");
    BindPart<&D::SetDetailResolution>(DATA "::Internal_SetDetailResolution");
    BindPart<&D::SetDetailScatterMode>(DATA "::Internal_SetDetailScatterMode");
    BindPart<&D::ResetDirtyDetails>(DATA "::ResetDirtyDetails");
    BindPart<&D::RemoveDetailPrototype>(DATA "::RemoveDetailPrototype");
    BindPart<&D::ComputeDetailCoverage>(DATA "::ComputeDetailCoverage");
    BindInternalCall<&ComputeDetailInstanceTransforms>(DATA "::ComputeDetailInstanceTransforms");
    BindInternalCall(DATA "::GetSupportedLayers",
                     [](TerrainData& self, int32_t x, int32_t y, int32_t width, int32_t height) {
                         return self.GetDetailDatabase().GetSupportedLayers({x, y, width, height});
                     });
    BindProperty<[](TerrainData& self)
                 {
                     const Texture2D* atlas = self.GetDetailDatabase().GetAtlasTexture();
                     // Without an atlas the result is a value-initialised TextureFormat, so
                     // scripts can read the property at any time without an exception.
                     return atlas ? GetTextureFormat(atlas->GetStoredGraphicsFormat(), false) : TextureFormat();
                 }>(DATA, "atlasFormat");
}

// --- Trees ---

bool CheckTreeIndex(const TreeDatabase& trees, int32_t index, ScriptingExceptionPtr* exception)
{
    // The cast makes a negative index larger than any real size, so one comparison covers both
    // ends. If the index is bad the exception is already set, and callers only have to stop.
    if (uint32_t(index) < trees.m_TreeInstances.size())
        return true;
    *exception = CreateIndexOutOfRangeException("index");
    return false;
}

void GetTreeInstance(TerrainData& self, int32_t index, TreeInstance& tree, ScriptingExceptionPtr* exception)
{
    // With a bad index `tree` is left as the caller passed it.
    if (CheckTreeIndex(self.GetTreeDatabase(), index, exception))
        tree = self.GetTreeDatabase().m_TreeInstances[size_t(index)];
}

void SetTreeInstance(TerrainData& self, int32_t index, const TreeInstance& tree, ScriptingExceptionPtr* exception)
{
    if (!CheckTreeIndex(self.GetTreeDatabase(), index, exception))
        return;
    // The database answers with null if it took the tree, or else with the reason why not. The
    // reason is passed as an argument to "%s", so a percent sign in it is not read as a format.
    if (const char* const refusal = self.GetTreeDatabase().SetTreeInstance(index, tree))
        *exception = CreateArgumentException("%s", refusal);
}

void BindTrees()
{
    using T = TreeDatabase;
    BindProperty<[](TerrainData& self) { return int32_t(self.GetTreeDatabase().m_TreeInstances.size()); }>(
        DATA, "treeInstanceCount");
    // The return type is spelled out because a lambda would otherwise return the whole list by
    // value and copy every tree once more.
    BindInternalCall(DATA "::Internal_GetTreeInstances",
                     [](TerrainData& self) -> const dynamic_array<TreeInstance>&
                     { return self.GetTreeDatabase().m_TreeInstances; });
    BindInternalCall(DATA "::SetTreeInstances",
                     [](TerrainData& self, Required<std::span<const TreeInstance>, "instances"> trees, bool snaps)
                     { self.GetTreeDatabase().SetTreeInstances(trees, snaps); });
    BindInternalCall<&GetTreeInstance>(DATA "::Internal_GetTreeInstance_Injected");
    BindInternalCall<&SetTreeInstance>(DATA "::SetTreeInstance_Injected");
    BindPart<&T::AddTree>(DATA "::AddTree");
    BindPart<&T::RemoveTrees>(DATA "::RemoveTrees_Injected");
    BindPart<&T::RemoveTreePrototype>(DATA "::RemoveTreePrototype");
    BindPart<&T::NeedUpgradeScaledTreePrototypes>(DATA "::NeedUpgradeScaledTreePrototypes");
    BindPart<&T::UpgradeScaledTreePrototype>(DATA "::UpgradeScaledTreePrototype");
}

// --- Layers ---

ScriptingArrayPtr GetSplatPrototypes(TerrainData& self)
{
    // The terrain keeps layers, not splat prototypes, so these are put together anew on each read
    // from the layers' fields.
    dynamic_array<SplatPrototype> splats(kMemTempAlloc);
    for (const TerrainLayer* layer : self.GetSplatDatabase().GetTerrainLayers())
    {
        SplatPrototype& splat = splats.emplace_back();
        // A missing layer still gets its default prototype, so the indices in the result stay
        // those of the terrain's layers.
        if (!layer)
            continue;
        splat.texture = layer->m_DiffuseTexture;
        splat.normalMap = layer->m_NormalMapTexture;
        splat.tileSize = layer->m_TileSize;
        splat.tileOffset = layer->m_TileOffset;
        // Packs two settings into one vector: the specular colour in the first three components
        // and the metallic value in the fourth. The alpha of the specular colour is not carried
        // over.
        splat.specularMetallic = {layer->m_Specular.r, layer->m_Specular.g, layer->m_Specular.b, layer->m_Metallic};
        splat.smoothness = layer->m_Smoothness;
    }
    return PrototypesToScript(splats, GetClasses().splatPrototype);
}

void SetTerrainLayers(TerrainData& self, std::span<const ScriptingObjectPtr> objects)
{
    // One entry is added for each object, in order, so positions are kept. Unlike SetPrototypes,
    // this does not refuse null elements.
    dynamic_array<PPtr<TerrainLayer>> layers(kMemTempAlloc);
    for (const ScriptingObjectPtr object : objects)
        layers.push_back(PPtr<TerrainLayer>(GetInstanceIDFromScriptingWrapper(object)));
    self.GetSplatDatabase().SetTerrainLayers(layers);
}

void BindLayers()
{
    using S = SplatDatabase;
    BindProperty<&GetSplatPrototypes,
                 [](TerrainData& self, std::span<const ScriptingObjectPtr> objects, ScriptingExceptionPtr* exception)
                 {
                     SetPrototypes<SplatPrototype>(objects, exception,
                                                   [&](const auto& prototypes)
                                                   { self.GetSplatDatabase().SetSplatPrototypes(prototypes); });
                 }>(DATA, "splatPrototypes");
    // As with the trees, the reference in the return type avoids a copy of the list.
    BindProperty<[](TerrainData& self) -> const dynamic_array<PPtr<TerrainLayer>>&
                 { return self.GetSplatDatabase().GetTerrainLayers(); },
                 &SetTerrainLayers>(DATA, "terrainLayers");
    BindProperty<[](TerrainData& self) { return int32_t(self.GetSplatDatabase().GetTerrainLayers().size()); }>(
        DATA, "alphamapLayers");
    BindProperty<[](TerrainData& self) { return int32_t(self.GetSplatDatabase().GetAlphaTextures().size()); }>(
        DATA, "alphamapTextureCount");
    BindPartProperty<&S::GetAlphamapResolution, &S::SetAlphamapResolution>("Internal_alphamapResolution");
    BindPartProperty<&S::GetBaseMapResolution, &S::SetBaseMapResolution>("Internal_baseMapResolution");
    // The same number as Internal_alphamapResolution, but returned as a float.
    BindInternalCall(DATA "::GetAlphamapResolutionInternal",
                     [](TerrainData& self) { return float(self.GetSplatDatabase().GetAlphamapResolution()); });
    BindPart<&S::GetAlphamapTexture>(DATA "::GetAlphamapTexture");
    BindPart<&S::MarkAllSplatMaterialsDirty>(DATA "::SetBaseMapDirty");
    BindInternalCall(DATA "::Internal_MarkAlphamapDirtyRegion",
                     [](TerrainData& self, int32_t texture, int32_t x, int32_t y, int32_t width, int32_t height) {
                         self.GetSplatDatabase().MarkAlphamapDirtyRegion(texture, {x, y, width, height});
                     });
    BindPart<&S::ClearAlphamapDirtyRegion>(DATA "::Internal_ClearAlphamapDirtyRegion");
    BindPart<&S::SyncAlphamaps>(DATA "::Internal_SyncAlphamaps");
}

/// Reads a limit for what scripts may set. Each has a number.
int32_t GetBoundaryValue(uint32_t kind)
{
    // The position in this table is the number that scripts pass, so the order is part of the
    // interface: inserting a value in the middle would change the meaning of those after it. Kind
    // 2 gives 1000, and a kind of 10 or more gives 0. As `kind` is unsigned, no test for negative
    // numbers is needed.
    constexpr int32_t kValues[] = {4097, 8, 1000, 10000, 16, 16, 4096, 16, 4096, 255};
    return kind < std::size(kValues) ? kValues[kind] : 0;
}
} // namespace

void BindTerrainDataCalls()
{
    // Each name given to the bindings has to match its declaration on the script side exactly, so
    // renaming one here means renaming it there too.
    BindInternalCall<&TerrainData::CreateForScript>(DATA "::Internal_Create");
    BindInternalCall<&GetBoundaryValue>(DATA "::GetBoundaryValue");
    BindProperty<&TerrainData::GetUsers>(DATA, "users");
    BindPrototypes();
    BindRectangles();
    BindGround();
    BindDetails();
    BindTrees();
    BindLayers();
}
