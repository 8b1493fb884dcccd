/*
 * Lets C++ scripts edit and show the engine's terrains. Nearly all methods are thin passes to
 * CallEngine, which takes the engine's name for a function as a template argument, then the object
 * and the arguments; the classes for layers, ground data, terrains and colliders declare no
 * fields, since their state lives in the engine. TerrainData holds heights, holes, layers, details
 * and trees, and a Terrain and a TerrainCollider are each pointed at one by SetTerrainData, one to
 * show it and the other to make it solid. Blocks of samples go in with their width and height read
 * from the array. Delayed edits need a Sync call at their end, and changes are told to scripts
 * through TerrainCallbacks.
 */
#pragma once

#include "Host/ScriptingRuntime/MultiArray.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Physics.h"
#include "ScriptClasses/Renderers.h"

namespace QuarnEngine
{

// Declared ahead because TerrainData::GetUsers names Terrain in its result before the struct is
// defined. Pointers need no more than the name.
struct Terrain;

/// A material that terrains are painted with.
struct TerrainLayer : Object
{
    // Has the engine make its own side of this object. The methods below hand `this` to the
    // engine, so this call must come before them.
    TerrainLayer() { CallEngine<"QuarnEngine.TerrainLayer::Internal_Create">(this); }

    // The string is the engine's name for the function, so renaming a C++ method must leave it as
    // it is. The type after it, here Texture2D*, says what comes back; setters leave it out
    // because they read no result.
    Texture2D* GetDiffuseTexture()
    {
        return CallEngine<"QuarnEngine.TerrainLayer::get_diffuseTexture", Texture2D*>(this);
    }
    void SetDiffuseTexture(Texture2D* value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_diffuseTexture">(this, value);
    }
    Texture2D* GetNormalMapTexture()
    {
        return CallEngine<"QuarnEngine.TerrainLayer::get_normalMapTexture", Texture2D*>(this);
    }
    void SetNormalMapTexture(Texture2D* value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_normalMapTexture">(this, value);
    }
    Texture2D* GetMaskMapTexture()
    {
        return CallEngine<"QuarnEngine.TerrainLayer::get_maskMapTexture", Texture2D*>(this);
    }
    void SetMaskMapTexture(Texture2D* value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_maskMapTexture">(this, value);
    }
    // Names that end in _Injected belong to calls that take or return a struct such as Vector2,
    // Color or Bounds by value. Numbers, flags, enums and object pointers go without the suffix,
    // so a call copied for another type may need it added or dropped.
    Vector2 GetTileSize() { return CallEngine<"QuarnEngine.TerrainLayer::get_tileSize_Injected", Vector2>(this); }
    void SetTileSize(const Vector2& value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_tileSize_Injected">(this, value);
    }
    Vector2 GetTileOffset() { return CallEngine<"QuarnEngine.TerrainLayer::get_tileOffset_Injected", Vector2>(this); }
    void SetTileOffset(const Vector2& value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_tileOffset_Injected">(this, value);
    }
    Color GetSpecular() { return CallEngine<"QuarnEngine.TerrainLayer::get_specular_Injected", Color>(this); }
    void SetSpecular(const Color& value) { CallEngine<"QuarnEngine.TerrainLayer::set_specular_Injected">(this, value); }
    float GetMetallic() { return CallEngine<"QuarnEngine.TerrainLayer::get_metallic", float>(this); }
    void SetMetallic(float value) { CallEngine<"QuarnEngine.TerrainLayer::set_metallic">(this, value); }
    float GetSmoothness() { return CallEngine<"QuarnEngine.TerrainLayer::get_smoothness", float>(this); }
    void SetSmoothness(float value) { CallEngine<"QuarnEngine.TerrainLayer::set_smoothness">(this, value); }
    float GetNormalScale() { return CallEngine<"QuarnEngine.TerrainLayer::get_normalScale", float>(this); }
    void SetNormalScale(float value) { CallEngine<"QuarnEngine.TerrainLayer::set_normalScale">(this, value); }
    // The range for the diffuse texture is set in two calls, one for each end. Between
    // SetDiffuseRemapMin and SetDiffuseRemapMax the layer has the new lower end with the old upper
    // one. The mask map has a range of its own, set the same way.
    Vector4 GetDiffuseRemapMin()
    {
        return CallEngine<"QuarnEngine.TerrainLayer::get_diffuseRemapMin_Injected", Vector4>(this);
    }
    void SetDiffuseRemapMin(const Vector4& value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_diffuseRemapMin_Injected">(this, value);
    }
    Vector4 GetDiffuseRemapMax()
    {
        return CallEngine<"QuarnEngine.TerrainLayer::get_diffuseRemapMax_Injected", Vector4>(this);
    }
    void SetDiffuseRemapMax(const Vector4& value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_diffuseRemapMax_Injected">(this, value);
    }
    Vector4 GetMaskMapRemapMin()
    {
        return CallEngine<"QuarnEngine.TerrainLayer::get_maskMapRemapMin_Injected", Vector4>(this);
    }
    void SetMaskMapRemapMin(const Vector4& value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_maskMapRemapMin_Injected">(this, value);
    }
    Vector4 GetMaskMapRemapMax()
    {
        return CallEngine<"QuarnEngine.TerrainLayer::get_maskMapRemapMax_Injected", Vector4>(this);
    }
    void SetMaskMapRemapMax(const Vector4& value)
    {
        CallEngine<"QuarnEngine.TerrainLayer::set_maskMapRemapMax_Injected">(this, value);
    }
};

/// A kind of tree: a prefab with a mesh, or with a LODGroup. The player knows where the fields lie, here and below.
struct TreePrototype : System::Object
{
    /// Returns whether trees of this kind can be planted. The message says what is wrong with them.
    static bool Validate(TreePrototype* prototype, System::String** message)
    {
        // Static, so the prototype goes in as an argument and not as `this`. The message comes
        // back through the pointer: pass the address of a String* of your own, and read it when
        // the result is false.
        return CallEngine<"QuarnEngine.TreePrototype::ValidateTreePrototype", bool>(prototype, message);
    }

    // Order and width of these fields are part of the agreement with the player. A field put in
    // between, or one made wider, would shift those after it, and the player would read them from
    // the wrong place.
    GameObject* prefab = nullptr;
    float bendFactor = 1;
    // 0x7FFFFFFF is 2147483647, the largest int32_t, so no level that a script sets can lie above
    // the default.
    int32_t navMeshLod = 0x7FFFFFFF;
};

// Kept at 32 bits because DetailPrototype stores it among fields whose places are fixed. The
// values follow from the order, 0, 1 and 2, so a new mode put in between would renumber those
// after it.
enum class DetailRenderMode : int32_t
{
    kGrassBillboard, ///< turns to the camera
    kVertexLit,
    kGrass,
};

/// A kind of grass, or of small things: a card with a texture, or a prefab with a mesh.
struct DetailPrototype : System::Object
{
    /// Returns whether details of this kind can be drawn. The message says what is wrong with them.
    static bool Validate(DetailPrototype* prototype, System::String** message)
    {
        // Nothing is checked when a script fills in the fields, so ask here before handing the
        // prototype to TerrainData::SetDetailPrototypes.
        return CallEngine<"QuarnEngine.DetailPrototype::ValidateDetailPrototype", bool>(prototype, message);
    }

    // Of this and the texture below, a prototype needs the one that fits its kind: the prefab for
    // a mesh, the texture for a card. Both start as null, so a fresh prototype has nothing to draw
    // yet.
    GameObject* prototype = nullptr;
    Texture2D* prototypeTexture = nullptr;
    // Colour parts go from 0 to 1, so values from 0 to 255 are divided: 67 / 255.0F is about 0.26
    // and 249 / 255.0F about 0.98. The F matters, as 67 / 255 in whole numbers would be 0.
    Color healthyColor = {67 / 255.0F, 249 / 255.0F, 42 / 255.0F, 1};
    Color dryColor = {205 / 255.0F, 188 / 255.0F, 26 / 255.0F, 1};
    float minWidth = 1, maxWidth = 2;
    float minHeight = 1, maxHeight = 2;
    int32_t noiseSeed = 0;
    float noiseSpread = 0.1F;
    float holeTestRadius = 0;
    float density = 1;
    DetailRenderMode renderMode = DetailRenderMode::kGrass;
    // This and the two below are flags, 0 for off and 1 for on, but as int32_t to keep the layout.
    // Three bools would take 3 bytes and 1 of padding in place of 12, and alignToGround would move
    // 8 bytes forward. The default 0 here means a card, so a prototype with a prefab has to set it
    // to 1.
    int32_t usePrototypeMesh = 0;
    int32_t useInstancing = 0;
    int32_t useDensityScaling = 1;
    float alignToGround = 0;
    float positionJitter = 0.33F;
    float targetCoverage = 1;
};

/// What terrains had instead of layers.
struct SplatPrototype : System::Object
{
    // Both textures start as null and must be given by the script. As with the other prototypes,
    // the order of the fields must stay.
    Texture2D* texture = nullptr;
    Texture2D* normalMap = nullptr;
    Vector2 tileSize = {15, 15};
    Vector2 tileOffset = {0, 0};
    // Four numbers in one field, where TerrainLayer has separate calls for the specular colour and
    // for metallic.
    Vector4 specularMetallic = {0, 0, 0, 0};
    float smoothness = 0;
};

/// A tree of a terrain. Place and height go from 0 to 1, over the terrain.
struct TreeInstance
{
    // On a terrain of size {1000, 600, 1000}, the position {0.5, 0.1, 0.25} is 500 along x, 60 up
    // and 250 along z. Unlike the prototypes this struct has no System::Object base, so arrays
    // hold the trees themselves and not pointers to them.
    Vector3 position;
    float widthScale = 1, heightScale = 1, rotation = 0;
    Color32 color = {255, 255, 255, 255}, lightmapColor = {255, 255, 255, 255};
    int32_t prototypeIndex = 0;
    float temporaryDistance = 0;
};

/// The lowest and the highest place of a patch, over the terrain's own.
struct PatchExtents
{
    // There are no defaults, so a local PatchExtents holds chance values until both are set. Fill
    // in both before an array of these goes to OverrideMinMaxPatchHeights.
    float min, max;
};

/// The place of a single detail.
struct DetailInstanceTransform
{
    // Without defaults, because TerrainData::ComputeDetailInstanceTransforms gives arrays that the
    // engine has filled in. Code that makes one by itself must set each field.
    Vector3 position;
    float horizontalScale, verticalScale;
    float rotation;
};

/// The ground of a terrain, and what stands on it: an asset.
///
///     auto* hills = New<TerrainData>();
///     hills->SetHeightmapResolution(513);
///     hills->SetSize({1000, 600, 1000});
///     hills->SetHeights(0, 0, heights); // from 0 to 1
///
/// Numbers for each place come in arrays of two ranks, `[z, x]`, or of three, `[z, x, layer]`.
struct TerrainData : Object
{
    // Rows along z come first. A block that covers 5 samples along x and 3 along z has the lengths
    // 3 and 5, although the methods below take x before z and width before height.
    template <class T>
    using Grid = System::MultiArray<T, 2>;
    using Weights = System::MultiArray<float, 3>;

    // Makes the engine's side of the asset. After that the order matters: resolution first, then
    // size and heights, because a later SetHeightmapResolution would flatten the heights again.
    TerrainData() { CallEngine<"QuarnEngine.TerrainData::Internal_Create">(this); }

    // --- Size ---

    int32_t GetHeightmapResolution()
    {
        // Counts samples, not the gaps between them: 513 heights along a side have 512 gaps, so on
        // a ground 1000 wide they lie about 1.95 apart.
        return CallEngine<"QuarnEngine.TerrainData::get_internalHeightmapResolution", int32_t>(this);
    }
    /// Sets the number of heights along each side. The ground becomes flat, and keeps its size.
    void SetHeightmapResolution(int32_t value)
    {
        // Taken before the change, since the engine's own setter does not keep the size. Read
        // after it, this would give the altered size, and the one the script had chosen would be
        // lost.
        const Vector3 size = GetSize();
        CallEngine<"QuarnEngine.TerrainData::set_internalHeightmapResolution">(this, value);
        // Has to come after the new resolution is set, or that step would undo it.
        SetSize(size);
    }
    Vector3 GetHeightmapScale()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_heightmapScale_Injected", Vector3>(this);
    }
    Vector3 GetSize() { return CallEngine<"QuarnEngine.TerrainData::get_size_Injected", Vector3>(this); }
    // Stored heights are parts of the size's y, so a new y stretches the ground that is already
    // there: a stored 0.5 stands at 300 with a y of 600, and at 150 with a y of 300.
    void SetSize(const Vector3& value) { CallEngine<"QuarnEngine.TerrainData::set_size_Injected">(this, value); }
    Bounds GetBounds() { return CallEngine<"QuarnEngine.TerrainData::get_bounds_Injected", Bounds>(this); }
    // One asset can serve several terrains. Look here before changing it, since the change reaches
    // the others as well.
    Array<Terrain*>* GetUsers() { return CallEngine<"QuarnEngine.TerrainData::get_users", Array<Terrain*>*>(this); }

    // --- Heights ---

    float GetHeight(int32_t x, int32_t z)
    {
        // Takes sample numbers, from 0 to the resolution minus 1, unlike the methods after it.
        // With 513 samples, x = 256 here is the same place as x = 0.5 there, since 256 / 512 is
        // 0.5.
        return CallEngine<"QuarnEngine.TerrainData::GetHeight", float>(this, x, z);
    }
    // These take places from 0 to 1, across the terrain.
    float GetInterpolatedHeight(float x, float z)
    {
        return CallEngine<"QuarnEngine.TerrainData::GetInterpolatedHeight", float>(this, x, z);
    }
    Vector3 GetInterpolatedNormal(float x, float z)
    {
        return CallEngine<"QuarnEngine.TerrainData::GetInterpolatedNormal_Injected", Vector3>(this, x, z);
    }
    float GetSteepness(float x, float z)
    {
        return CallEngine<"QuarnEngine.TerrainData::GetSteepness", float>(this, x, z);
    }
    // Here `height` is the number of rows along z and has nothing to do with how high the ground
    // is. Asking for width 4 and height 2 gives an array with the lengths 2 and 4, whose [0, 0] is
    // the sample at x, z.
    Grid<float>* GetHeights(int32_t x, int32_t z, int32_t width, int32_t height)
    {
        return CallEngine<"QuarnEngine.TerrainData::Internal_GetHeights", Grid<float>*>(this, x, z, width, height);
    }
    // Takes no width or height, because SetBlock reads them from the array. To change a small
    // part, pass an array of just that part, with x and z as its first corner.
    void SetHeights(int32_t x, int32_t z, Grid<float>* heights)
    {
        SetBlock<"QuarnEngine.TerrainData::Internal_SetHeights">(x, z, heights);
    }
    /// Use this for many changes in a row, and SyncHeightmap at their end.
    void SetHeightsDelayLOD(int32_t x, int32_t z, Grid<float>* heights)
    {
        SetBlock<"QuarnEngine.TerrainData::Internal_SetHeightsDelayLOD">(x, z, heights);
    }
    // Does the work that SetHeightsDelayLOD puts off. Ten delayed changes need it once, after the
    // tenth, and not after each.
    void SyncHeightmap() { CallEngine<"QuarnEngine.TerrainData::SyncHeightmap">(this); }
    Texture* GetHeightmapTexture()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_heightmapTexture", Texture*>(this);
    }
    Array<PatchExtents>* GetPatchMinMaxHeights()
    {
        return CallEngine<"QuarnEngine.TerrainData::GetPatchMinMaxHeights", Array<PatchExtents>*>(this);
    }
    // Start from the array that GetPatchMinMaxHeights returns and change its entries, so that its
    // length and the order of its patches fit this terrain. OverrideMaximumHeightError pairs with
    // GetMaximumHeightError in the same way.
    void OverrideMinMaxPatchHeights(Array<PatchExtents>* extents)
    {
        CallEngine<"QuarnEngine.TerrainData::OverrideMinMaxPatchHeights">(this, extents);
    }
    Array<float>* GetMaximumHeightError()
    {
        return CallEngine<"QuarnEngine.TerrainData::GetMaximumHeightError", Array<float>*>(this);
    }
    void OverrideMaximumHeightError(Array<float>* errors)
    {
        CallEngine<"QuarnEngine.TerrainData::OverrideMaximumHeightError">(this, errors);
    }

    // --- Holes: false in the arrays ---

    bool IsHole(int32_t x, int32_t z)
    {
        return CallEngine<"QuarnEngine.TerrainData::Internal_IsHole", bool>(this, x, z);
    }
    // The meaning turns round between the calls: IsHole gives true for a hole, while these arrays
    // hold false there. Someone who fills an array for SetHoles from IsHole must negate each
    // value.
    Grid<bool>* GetHoles(int32_t x, int32_t z, int32_t width, int32_t height)
    {
        return CallEngine<"QuarnEngine.TerrainData::Internal_GetHoles", Grid<bool>*>(this, x, z, width, height);
    }
    // Named `solid` because true keeps the ground. A new array of bools is all false in .NET, so
    // passing one unfilled would cut out the whole block.
    void SetHoles(int32_t x, int32_t z, Grid<bool>* solid)
    {
        SetBlock<"QuarnEngine.TerrainData::Internal_SetHoles">(x, z, solid);
    }
    /// Use this for many changes in a row, and SyncHoles at their end.
    void SetHolesDelayLOD(int32_t x, int32_t z, Grid<bool>* solid)
    {
        SetBlock<"QuarnEngine.TerrainData::Internal_SetHolesDelayLOD">(x, z, solid);
    }
    // Finishes delayed holes. Delayed heights have SyncHeightmap, so a script that delays both
    // needs both calls.
    void SyncHoles() { CallEngine<"QuarnEngine.TerrainData::Internal_SyncHoles">(this); }

    // --- Layers ---

    Array<TerrainLayer*>* GetTerrainLayers()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_terrainLayers", Array<TerrainLayer*>*>(this);
    }
    // The order of the array counts: the third index of the alphamaps is a place in it. Swapping
    // two layers here while the weights stay gives the ground of one the look of the other.
    void SetTerrainLayers(Array<TerrainLayer*>* layers)
    {
        CallEngine<"QuarnEngine.TerrainData::set_terrainLayers">(this, layers);
    }
    Array<SplatPrototype*>* GetSplatPrototypes()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_splatPrototypes", Array<SplatPrototype*>*>(this);
    }
    void SetSplatPrototypes(Array<SplatPrototype*>* splats)
    {
        CallEngine<"QuarnEngine.TerrainData::set_splatPrototypes">(this, splats);
    }
    int32_t GetAlphamapLayers() { return CallEngine<"QuarnEngine.TerrainData::get_alphamapLayers", int32_t>(this); }
    int32_t GetAlphamapResolution()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_Internal_alphamapResolution", int32_t>(this);
    }
    void SetAlphamapResolution(int32_t value)
    {
        CallEngine<"QuarnEngine.TerrainData::set_Internal_alphamapResolution">(this, value);
    }
    int32_t GetBaseMapResolution()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_Internal_baseMapResolution", int32_t>(this);
    }
    void SetBaseMapResolution(int32_t value)
    {
        CallEngine<"QuarnEngine.TerrainData::set_Internal_baseMapResolution">(this, value);
    }
    /// Returns how much of each layer there is.
    Weights* GetAlphamaps(int32_t x, int32_t z, int32_t width, int32_t height)
    {
        return CallEngine<"QuarnEngine.TerrainData::Internal_GetAlphamaps", Weights*>(this, x, z, width, height);
    }
    // The third length should be GetAlphamapLayers, since there is a weight for each layer at each
    // place. SetBlock sends the first two lengths only: an array of 3 by 5 by 2 goes as width 5
    // and height 3, and the 2 travels in the array itself.
    void SetAlphamaps(int32_t x, int32_t z, Weights* weights)
    {
        SetBlock<"QuarnEngine.TerrainData::Internal_SetAlphamaps">(x, z, weights);
    }
    Texture2D* GetAlphamapTexture(int32_t index)
    {
        return CallEngine<"QuarnEngine.TerrainData::GetAlphamapTexture", Texture2D*>(this, index);
    }

    // --- Details ---

    Array<DetailPrototype*>* GetDetailPrototypes()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_detailPrototypes", Array<DetailPrototype*>*>(this);
    }
    void SetDetailPrototypes(Array<DetailPrototype*>* prototypes)
    {
        CallEngine<"QuarnEngine.TerrainData::set_detailPrototypes">(this, prototypes);
    }
    // This and the number for each patch have no setters of their own. SetDetailResolution sets
    // both together, because the number of patches follows from the two.
    int32_t GetDetailResolution() { return CallEngine<"QuarnEngine.TerrainData::get_detailResolution", int32_t>(this); }
    int32_t GetDetailResolutionPerPatch()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_detailResolutionPerPatch", int32_t>(this);
    }
    int32_t GetMaxDetailScatterPerRes()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_maxDetailScatterPerRes", int32_t>(this);
    }
    /// Sets the number of places for details along each side, and how many of these a patch has. Everything that grows
    /// there goes.
    void SetDetailResolution(int32_t resolution, int32_t resolutionPerPatch)
    {
        // The engine wants the number of patches along a side, not of places: 1024 places with 16
        // in each patch make 1024 / 16 = 64 patches. Whole division drops the rest, so 1000 with
        // 16 makes 62 patches, which have 62 * 16 = 992 places. The second argument must not be 0.
        CallEngine<"QuarnEngine.TerrainData::Internal_SetDetailResolution">(this, resolution / resolutionPerPatch,
                                                                            resolutionPerPatch);
    }
    /// With 0, amounts are the part of the ground that is covered, up to 255. With 1, they are numbers of details, up
    /// to 16.
    void SetDetailScatterMode(int32_t mode)
    {
        // The mode decides how the numbers in detail layers are read, so choose it before filling
        // them. An amount of 16 is the most a place can have with 1, but with 0 it is 16 of 255,
        // about 6 percent of the ground.
        CallEngine<"QuarnEngine.TerrainData::Internal_SetDetailScatterMode">(this, mode);
    }
    // Gives the numbers of the prototypes found in the block. Each can go to GetDetailLayer as its
    // `prototype`, which spares a loop over those that don't grow there.
    Array<int32_t>* GetSupportedLayers(int32_t x, int32_t z, int32_t width, int32_t height)
    {
        return CallEngine<"QuarnEngine.TerrainData::GetSupportedLayers", Array<int32_t>*>(this, x, z, width, height);
    }
    Grid<int32_t>* GetDetailLayer(int32_t x, int32_t z, int32_t width, int32_t height, int32_t prototype)
    {
        return CallEngine<"QuarnEngine.TerrainData::GetDetailLayer", Grid<int32_t>*>(this, x, z, width, height,
                                                                                     prototype);
    }
    void SetDetailLayer(int32_t x, int32_t z, int32_t prototype, Grid<int32_t>* amounts)
    {
        // Spelled out and not left to SetBlock, because the engine expects the prototype between
        // the sizes and the array. The lengths are swapped as they are there: the second is the
        // width along x, the first the height along z. `amounts` must not be null, since its
        // lengths are read here.
        CallEngine<"QuarnEngine.TerrainData::Internal_SetDetailLayer">(
            this, x, z, int32_t(amounts->GetLength(1)), int32_t(amounts->GetLength(0)), prototype, amounts);
    }
    // The first two arguments count patches, not places: with 16 places in a patch, place 40 lies
    // in patch 40 / 16 = 2. Besides the array, the engine gives the bounds through the last
    // pointer.
    Array<DetailInstanceTransform>* ComputeDetailInstanceTransforms(int32_t patchX, int32_t patchZ, int32_t prototype,
                                                                    float density, Bounds* bounds)
    {
        return CallEngine<"QuarnEngine.TerrainData::ComputeDetailInstanceTransforms", Array<DetailInstanceTransform>*>(
            this, patchX, patchZ, prototype, density, bounds);
    }
    // The settings for waving grass belong to the data and not to a Terrain, so terrains that
    // share the data share them too.
    float GetWavingGrassStrength()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_wavingGrassStrength", float>(this);
    }
    void SetWavingGrassStrength(float value)
    {
        CallEngine<"QuarnEngine.TerrainData::set_wavingGrassStrength">(this, value);
    }
    float GetWavingGrassAmount() { return CallEngine<"QuarnEngine.TerrainData::get_wavingGrassAmount", float>(this); }
    void SetWavingGrassAmount(float value)
    {
        CallEngine<"QuarnEngine.TerrainData::set_wavingGrassAmount">(this, value);
    }
    float GetWavingGrassSpeed() { return CallEngine<"QuarnEngine.TerrainData::get_wavingGrassSpeed", float>(this); }
    void SetWavingGrassSpeed(float value) { CallEngine<"QuarnEngine.TerrainData::set_wavingGrassSpeed">(this, value); }
    Color GetWavingGrassTint()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_wavingGrassTint_Injected", Color>(this);
    }
    void SetWavingGrassTint(const Color& value)
    {
        CallEngine<"QuarnEngine.TerrainData::set_wavingGrassTint_Injected">(this, value);
    }

    // --- Trees ---

    Array<TreePrototype*>* GetTreePrototypes()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_treePrototypes", Array<TreePrototype*>*>(this);
    }
    // Trees name their kind by its number in this array, in TreeInstance::prototypeIndex. Set the
    // kinds before the trees, and keep their order while trees stand, or the trees turn into other
    // kinds.
    void SetTreePrototypes(Array<TreePrototype*>* prototypes)
    {
        CallEngine<"QuarnEngine.TerrainData::set_treePrototypes">(this, prototypes);
    }
    /// Call this after prefabs of trees or of details have changed.
    void RefreshPrototypes() { CallEngine<"QuarnEngine.TerrainData::RefreshPrototypes">(this); }
    int32_t GetTreeInstanceCount()
    {
        return CallEngine<"QuarnEngine.TerrainData::get_treeInstanceCount", int32_t>(this);
    }
    Array<TreeInstance>* GetTreeInstances()
    {
        return CallEngine<"QuarnEngine.TerrainData::Internal_GetTreeInstances", Array<TreeInstance>*>(this);
    }
    // With `snapToHeightmap` the trees are put on the ground, whatever height their positions
    // give. Without it those heights count, so they must fit the ground already.
    void SetTreeInstances(Array<TreeInstance>* trees, bool snapToHeightmap)
    {
        CallEngine<"QuarnEngine.TerrainData::SetTreeInstances">(this, trees, snapToHeightmap);
    }
    // Returns the tree by value. Changing the result does nothing to the terrain until
    // SetTreeInstance writes it back under the same index.
    TreeInstance GetTreeInstance(int32_t index)
    {
        return CallEngine<"QuarnEngine.TerrainData::Internal_GetTreeInstance_Injected", TreeInstance>(this, index);
    }
    /// Changes a tree. It must keep its kind and its place.
    void SetTreeInstance(int32_t index, const TreeInstance& tree)
    {
        // Fit for a new scale, rotation or colour. To move a tree or to make it another kind,
        // change it in the whole array and pass that to SetTreeInstances.
        CallEngine<"QuarnEngine.TerrainData::SetTreeInstance_Injected">(this, index, tree);
    }

private:
    // Serves SetHeights, SetHoles and SetAlphamaps, and the delayed forms of the first two, whose
    // engine functions take the same arguments in the same order. Block is a template parameter so
    // that it fits grids of float and of bool as well as the weights with three ranks. The name is
    // one too, because CallEngine needs it when compiling.
    template <Scripting::CallName kName, class Block>
    void SetBlock(int32_t x, int32_t z, Block* block)
    {
        // The lengths go in swapped: arrays are [z, x], but the engine wants the width along x
        // first. A block with the lengths 3 and 5 sends 5, then 3. In the other order square
        // blocks would still work, and others would be read with the wrong shape. `block` must not
        // be null, since its lengths are read before the call.
        CallEngine<kName>(this, x, z, int32_t(block->GetLength(1)), int32_t(block->GetLength(0)), block);
    }
};

/// Shows the ground of its data, and what stands on it, from the game object's place on.
///
///     Terrain* terrain = GetComponent<Terrain>();
///     float height = terrain->SampleHeight(GetTransform()->GetPosition());
struct Terrain : Behaviour
{
    // Asks the engine for nothing, unlike TerrainData's constructor, because a terrain is a
    // component and comes with a game object. Get one by GetComponent, or by
    // CreateTerrainGameObject.
    Terrain() {}

    // --- The ground ---

    TerrainData* GetTerrainData() { return CallEngine<"QuarnEngine.Terrain::get_terrainData", TerrainData*>(this); }
    // Changes what is shown, not what is solid: a TerrainCollider has its own SetTerrainData. Give
    // both the same data, or things will collide with ground that isn't the one seen.
    void SetTerrainData(TerrainData* value) { CallEngine<"QuarnEngine.Terrain::set_terrainData">(this, value); }
    /// Returns the height of the ground at a place in the world, counted from the terrain's own place.
    float SampleHeight(const Vector3& place)
    {
        // For a height in the world, add the y of GetPosition: where the terrain lies at 100 and
        // this returns 30, the ground is at 130.
        return CallEngine<"QuarnEngine.Terrain::SampleHeight_Injected", float>(this, place);
    }
    Vector3 GetPosition() { return CallEngine<"QuarnEngine.Terrain::GetPosition_Injected", Vector3>(this); }
    void AddTreeInstance(const TreeInstance& tree)
    {
        CallEngine<"QuarnEngine.Terrain::AddTreeInstance_Injected">(this, tree);
    }
    /// Removes trees of one kind, or with -1 of all kinds.
    void RemoveTrees(const Vector2& place, float radius, int32_t kind = -1)
    {
        CallEngine<"QuarnEngine.Terrain::RemoveTrees_Injected">(this, place, radius, kind);
    }
    void Flush() { CallEngine<"QuarnEngine.Terrain::Flush">(this); }

    // --- Terrains beside it ---

    void SetNeighbors(Terrain* left, Terrain* top, Terrain* right, Terrain* bottom)
    {
        // Sets four sides at once, so to change one, pass the present ones for the rest, from the
        // getters below. Mind the order: left, top, right, bottom. It sets this terrain's side of
        // the link alone, so when B becomes the right neighbour of A, B needs a call with A as its
        // left one.
        CallEngine<"QuarnEngine.Terrain::SetNeighbors">(this, left, top, right, bottom);
    }
    Terrain* GetLeftNeighbor() { return CallEngine<"QuarnEngine.Terrain::get_leftNeighbor", Terrain*>(this); }
    Terrain* GetRightNeighbor() { return CallEngine<"QuarnEngine.Terrain::get_rightNeighbor", Terrain*>(this); }
    Terrain* GetTopNeighbor() { return CallEngine<"QuarnEngine.Terrain::get_topNeighbor", Terrain*>(this); }
    Terrain* GetBottomNeighbor() { return CallEngine<"QuarnEngine.Terrain::get_bottomNeighbor", Terrain*>(this); }
    // TerrainUtility::AutoConnect leaves out terrains where this is off. Turn it off for those
    // whose neighbours are set by hand.
    bool AllowsAutoConnect() { return CallEngine<"QuarnEngine.Terrain::get_allowAutoConnect", bool>(this); }
    void SetAllowAutoConnect(bool value) { CallEngine<"QuarnEngine.Terrain::set_allowAutoConnect">(this, value); }
    // Terrains with different numbers are not joined by AutoConnect, even when they lie side by
    // side. This keeps two sets of terrains in one scene apart.
    int32_t GetGroupingID() { return CallEngine<"QuarnEngine.Terrain::get_groupingID", int32_t>(this); }
    void SetGroupingID(int32_t value) { CallEngine<"QuarnEngine.Terrain::set_groupingID">(this, value); }

    // --- How it is drawn. The quality level may give other distances than were set. ---

    float GetTreeDistance() { return CallEngine<"QuarnEngine.Terrain::get_treeDistance", float>(this); }
    void SetTreeDistance(float value) { CallEngine<"QuarnEngine.Terrain::set_treeDistance">(this, value); }
    // From here on trees are drawn as billboards, up to the tree distance, where they end. With 50
    // here and a tree distance of 500, a tree at 30 is a mesh, one at 200 a billboard, and one at
    // 600 isn't drawn.
    float GetTreeBillboardDistance()
    {
        return CallEngine<"QuarnEngine.Terrain::get_treeBillboardDistance", float>(this);
    }
    void SetTreeBillboardDistance(float value)
    {
        CallEngine<"QuarnEngine.Terrain::set_treeBillboardDistance">(this, value);
    }
    float GetTreeCrossFadeLength() { return CallEngine<"QuarnEngine.Terrain::get_treeCrossFadeLength", float>(this); }
    void SetTreeCrossFadeLength(float value)
    {
        CallEngine<"QuarnEngine.Terrain::set_treeCrossFadeLength">(this, value);
    }
    int32_t GetTreeMaximumFullLODCount()
    {
        return CallEngine<"QuarnEngine.Terrain::get_treeMaximumFullLODCount", int32_t>(this);
    }
    void SetTreeMaximumFullLODCount(int32_t value)
    {
        CallEngine<"QuarnEngine.Terrain::set_treeMaximumFullLODCount">(this, value);
    }
    float GetDetailObjectDistance() { return CallEngine<"QuarnEngine.Terrain::get_detailObjectDistance", float>(this); }
    void SetDetailObjectDistance(float value)
    {
        CallEngine<"QuarnEngine.Terrain::set_detailObjectDistance">(this, value);
    }
    float GetDetailObjectDensity() { return CallEngine<"QuarnEngine.Terrain::get_detailObjectDensity", float>(this); }
    void SetDetailObjectDensity(float value)
    {
        CallEngine<"QuarnEngine.Terrain::set_detailObjectDensity">(this, value);
    }
    // A higher value lets the drawn ground stray further from the heights, which makes it coarser
    // and cheaper. Heights read by scripts stay the same.
    float GetHeightmapPixelError() { return CallEngine<"QuarnEngine.Terrain::get_heightmapPixelError", float>(this); }
    void SetHeightmapPixelError(float value)
    {
        CallEngine<"QuarnEngine.Terrain::set_heightmapPixelError">(this, value);
    }
    int32_t GetHeightmapMaximumLOD()
    {
        return CallEngine<"QuarnEngine.Terrain::get_heightmapMaximumLOD", int32_t>(this);
    }
    void SetHeightmapMaximumLOD(int32_t value)
    {
        CallEngine<"QuarnEngine.Terrain::set_heightmapMaximumLOD">(this, value);
    }
    // Beyond this distance the ground is drawn with one texture blended beforehand from the
    // layers, whose resolution is set by TerrainData::SetBaseMapResolution.
    float GetBasemapDistance() { return CallEngine<"QuarnEngine.Terrain::get_basemapDistance", float>(this); }
    void SetBasemapDistance(float value) { CallEngine<"QuarnEngine.Terrain::set_basemapDistance">(this, value); }
    float GetTreeLODBiasMultiplier()
    {
        return CallEngine<"QuarnEngine.Terrain::get_treeLODBiasMultiplier", float>(this);
    }
    void SetTreeLODBiasMultiplier(float value)
    {
        CallEngine<"QuarnEngine.Terrain::set_treeLODBiasMultiplier">(this, value);
    }
    // When on, the terrain goes by its own distances even where the quality level would give
    // others.
    bool GetIgnoreQualitySettings() { return CallEngine<"QuarnEngine.Terrain::get_ignoreQualitySettings", bool>(this); }
    void SetIgnoreQualitySettings(bool value)
    {
        CallEngine<"QuarnEngine.Terrain::set_ignoreQualitySettings">(this, value);
    }
    bool GetDrawHeightmap() { return CallEngine<"QuarnEngine.Terrain::get_drawHeightmap", bool>(this); }
    void SetDrawHeightmap(bool value) { CallEngine<"QuarnEngine.Terrain::set_drawHeightmap">(this, value); }
    bool GetDrawTreesAndFoliage() { return CallEngine<"QuarnEngine.Terrain::get_drawTreesAndFoliage", bool>(this); }
    void SetDrawTreesAndFoliage(bool value) { CallEngine<"QuarnEngine.Terrain::set_drawTreesAndFoliage">(this, value); }
    bool GetDrawInstanced() { return CallEngine<"QuarnEngine.Terrain::get_drawInstanced", bool>(this); }
    void SetDrawInstanced(bool value) { CallEngine<"QuarnEngine.Terrain::set_drawInstanced">(this, value); }
    bool GetCollectDetailPatches() { return CallEngine<"QuarnEngine.Terrain::get_collectDetailPatches", bool>(this); }
    void SetCollectDetailPatches(bool value)
    {
        CallEngine<"QuarnEngine.Terrain::set_collectDetailPatches">(this, value);
    }
    bool GetPreserveTreePrototypeLayers()
    {
        return CallEngine<"QuarnEngine.Terrain::get_preserveTreePrototypeLayers", bool>(this);
    }
    void SetPreserveTreePrototypeLayers(bool value)
    {
        CallEngine<"QuarnEngine.Terrain::set_preserveTreePrototypeLayers">(this, value);
    }
    bool GetEnableHeightmapRayTracing()
    {
        return CallEngine<"QuarnEngine.Terrain::get_enableHeightmapRayTracing", bool>(this);
    }
    void SetEnableHeightmapRayTracing(bool value)
    {
        CallEngine<"QuarnEngine.Terrain::set_enableHeightmapRayTracing">(this, value);
    }
    int32_t GetTreeMotionVectorModeOverride()
    {
        return CallEngine<"QuarnEngine.Terrain::get_treeMotionVectorModeOverride", int32_t>(this);
    }
    void SetTreeMotionVectorModeOverride(int32_t value)
    {
        CallEngine<"QuarnEngine.Terrain::set_treeMotionVectorModeOverride">(this, value);
    }
    int32_t GetEditorRenderFlags() { return CallEngine<"QuarnEngine.Terrain::get_editorRenderFlags", int32_t>(this); }
    void SetEditorRenderFlags(int32_t value) { CallEngine<"QuarnEngine.Terrain::set_editorRenderFlags">(this, value); }
    uint32_t GetRenderingLayerMask()
    {
        return CallEngine<"QuarnEngine.Terrain::get_renderingLayerMask", uint32_t>(this);
    }
    void SetRenderingLayerMask(uint32_t value)
    {
        CallEngine<"QuarnEngine.Terrain::set_renderingLayerMask">(this, value);
    }
    ShadowCastingMode GetShadowCastingMode()
    {
        return CallEngine<"QuarnEngine.Terrain::get_shadowCastingMode", ShadowCastingMode>(this);
    }
    void SetShadowCastingMode(ShadowCastingMode value)
    {
        CallEngine<"QuarnEngine.Terrain::set_shadowCastingMode">(this, value);
    }
    // Goes as a bare number, unlike ShadowCastingMode above, so the compiler won't catch a value
    // that means nothing to the engine.
    int32_t GetReflectionProbeUsage()
    {
        return CallEngine<"QuarnEngine.Terrain::get_reflectionProbeUsage", int32_t>(this);
    }
    void SetReflectionProbeUsage(int32_t value)
    {
        CallEngine<"QuarnEngine.Terrain::set_reflectionProbeUsage">(this, value);
    }
    Vector3 GetPatchBoundsMultiplier()
    {
        return CallEngine<"QuarnEngine.Terrain::get_patchBoundsMultiplier_Injected", Vector3>(this);
    }
    void SetPatchBoundsMultiplier(const Vector3& value)
    {
        CallEngine<"QuarnEngine.Terrain::set_patchBoundsMultiplier_Injected">(this, value);
    }

    // --- Materials and light ---

    Material* GetMaterialTemplate() { return CallEngine<"QuarnEngine.Terrain::get_materialTemplate", Material*>(this); }
    void SetMaterialTemplate(Material* value) { CallEngine<"QuarnEngine.Terrain::set_materialTemplate">(this, value); }
    Texture* GetNormalmapTexture() { return CallEngine<"QuarnEngine.Terrain::get_normalmapTexture", Texture*>(this); }
    // Overrides values of the material for this terrain alone. The material itself stays as it is,
    // so other terrains that use it don't change.
    void SetSplatMaterialPropertyBlock(MaterialPropertyBlock* properties)
    {
        CallEngine<"QuarnEngine.Terrain::SetSplatMaterialPropertyBlock">(this, properties);
    }
    // Writes into a block that the caller has made, and returns nothing.
    void GetSplatMaterialPropertyBlock(MaterialPropertyBlock* properties)
    {
        CallEngine<"QuarnEngine.Terrain::Internal_GetSplatMaterialPropertyBlock">(this, properties);
    }
    // Fills the caller's list. Keeping one list for many calls avoids making a new one each time.
    void GetClosestReflectionProbes(System::List<ReflectionProbeBlendInfo>* result)
    {
        CallEngine<"QuarnEngine.Terrain::GetClosestReflectionProbes">(this, result);
    }
    int32_t GetLightmapIndex() { return CallEngine<"QuarnEngine.Terrain::get_lightmapIndex", int32_t>(this); }
    void SetLightmapIndex(int32_t value) { CallEngine<"QuarnEngine.Terrain::set_lightmapIndex">(this, value); }
    int32_t GetRealtimeLightmapIndex()
    {
        return CallEngine<"QuarnEngine.Terrain::get_realtimeLightmapIndex", int32_t>(this);
    }
    void SetRealtimeLightmapIndex(int32_t value)
    {
        CallEngine<"QuarnEngine.Terrain::set_realtimeLightmapIndex">(this, value);
    }
    // Goes with the lightmap index, which picks the lightmap, while this picks the part of it: x
    // and y scale, z and w shift. With {0.25, 0.25, 0.5, 0}, the middle of the terrain at 0.5, 0.5
    // is read at 0.625, 0.125. Set both when moving a terrain to another lightmap.
    Vector4 GetLightmapScaleOffset()
    {
        return CallEngine<"QuarnEngine.Terrain::get_lightmapScaleOffset_Injected", Vector4>(this);
    }
    void SetLightmapScaleOffset(const Vector4& value)
    {
        CallEngine<"QuarnEngine.Terrain::set_lightmapScaleOffset_Injected">(this, value);
    }
    Vector4 GetRealtimeLightmapScaleOffset()
    {
        return CallEngine<"QuarnEngine.Terrain::get_realtimeLightmapScaleOffset_Injected", Vector4>(this);
    }
    void SetRealtimeLightmapScaleOffset(const Vector4& value)
    {
        CallEngine<"QuarnEngine.Terrain::set_realtimeLightmapScaleOffset_Injected">(this, value);
    }

    // --- What cameras keep for it while they don't see it ---

    bool GetKeepUnusedRenderingResources()
    {
        return CallEngine<"QuarnEngine.Terrain::get_keepUnusedRenderingResources", bool>(this);
    }
    void SetKeepUnusedRenderingResources(bool value)
    {
        CallEngine<"QuarnEngine.Terrain::set_keepUnusedRenderingResources">(this, value);
    }
    bool GetFreeUnusedRenderingResources()
    {
        return CallEngine<"QuarnEngine.Terrain::get_freeUnusedRenderingResources", bool>(this);
    }
    void SetFreeUnusedRenderingResources(bool value)
    {
        CallEngine<"QuarnEngine.Terrain::set_freeUnusedRenderingResources">(this, value);
    }
    // Asks for one camera, given by a number and not by a pointer, where the calls above concern
    // the terrain as a whole.
    bool GetKeepUnusedCameraRenderingResources(int32_t camera)
    {
        return CallEngine<"QuarnEngine.Terrain::GetKeepUnusedCameraRenderingResources", bool>(this, camera);
    }
    void SetKeepUnusedCameraRenderingResources(int32_t camera, bool keeps)
    {
        CallEngine<"QuarnEngine.Terrain::SetKeepUnusedCameraRenderingResources">(this, camera, keeps);
    }

    // --- All terrains ---

    static Terrain* GetActiveTerrain() { return CallEngine<"QuarnEngine.Terrain::get_activeTerrain", Terrain*>(); }
    static Array<Terrain*>* GetActiveTerrains()
    {
        return CallEngine<"QuarnEngine.Terrain::get_activeTerrains", Array<Terrain*>*>();
    }
    // Does the same with a list of the caller's, which suits code that asks each frame, since the
    // list can be used again. There is no `this` in these static calls, so the list is the first
    // argument.
    static void GetActiveTerrains(System::List<Terrain*>* terrains)
    {
        CallEngine<"QuarnEngine.Terrain::Internal_FillActiveTerrainList">(terrains);
    }
    static void SetConnectivityDirty() { CallEngine<"QuarnEngine.Terrain::SetConnectivityDirty">(); }
    // Makes a game object with a Terrain and a TerrainCollider that both use the data, so neither
    // needs its own SetTerrainData.
    static GameObject* CreateTerrainGameObject(TerrainData* data)
    {
        return CallEngine<"QuarnEngine.Terrain::CreateTerrainGameObject", GameObject*>(data);
    }
    static int32_t GetHeightmapFormat() { return CallEngine<"QuarnEngine.Terrain::get_heightmapFormat", int32_t>(); }
    static int32_t GetNormalmapFormat() { return CallEngine<"QuarnEngine.Terrain::get_normalmapFormat", int32_t>(); }
    static int32_t GetHolesFormat() { return CallEngine<"QuarnEngine.Terrain::get_holesFormat", int32_t>(); }
    static int32_t GetCompressedHolesFormat()
    {
        return CallEngine<"QuarnEngine.Terrain::get_compressedHolesFormat", int32_t>();
    }
    /// Call this after a part of the ground has got other colours. Its places go from 0 to 1 across the terrain.
    static void UpdateGIMaterials(int32_t terrain, const Vector4& part)
    {
        // The terrain goes as a number, not as a pointer, and the engine function lies in
        // TerrainExtensions, not in Terrain. Keep both in mind when copying a call from above.
        CallEngine<"QuarnEngine.TerrainExtensions::UpdateGIMaterialsForTerrain_Injected">(terrain, part);
    }
};

/// Tells scripts what has changed on the ground of each terrain, and where: in samples, or in texels. Changes whose
/// rest is delayed are not yet synched.
///
///     TerrainCallbacks::heightmapChanged = [](Terrain* terrain, const RectInt& samples, bool isSynched) { ... };
struct TerrainCallbacks
{
    // Holds a single function, shared by the whole program: setting another replaces the first, so
    // a second listener must keep the old one and call it too. It stays until it is replaced, so
    // whatever it captures must live as long. Until a script sets it, it is empty, and calling an
    // empty std::function throws, so code that calls it must test it first.
    static inline std::function<void(Terrain* terrain, const RectInt& samples, bool isSynched)> heightmapChanged;
    /// The name is "holes" or "alphamap".
    static inline std::function<void(Terrain* terrain, const std::string& texture, const RectInt& texels,
                                     bool isSynched)>
        textureChanged;
};

/// Tells terrains of their neighbours.
struct TerrainUtility
{
    /// Connects all terrains that allow it, and have the same group and size. Their places must fit a common grid.
    static void AutoConnect();
};

/// Makes a terrain solid, and its trees.
struct TerrainCollider : Collider
{
    // Left empty for the same reason as Terrain's: a collider is a component and comes with its
    // game object.
    TerrainCollider() {}

    TerrainData* GetTerrainData()
    {
        return CallEngine<"QuarnEngine.TerrainCollider::get_terrainData", TerrainData*>(this);
    }
    // Use the data of the Terrain on the same game object, so that what is solid matches what is
    // seen.
    void SetTerrainData(TerrainData* data) { CallEngine<"QuarnEngine.TerrainCollider::set_terrainData">(this, data); }

    /// Casts a ray against the ground. With `includesHoles`, the ray meets the ground as if it had no holes.
    bool Raycast(const Ray& ray, RaycastHit* hit, float maxDistance = kEndless, bool includesHoles = false)
    {
        // The engine reports the hit through a pointer, not as its result. Starting with false
        // means a call that writes nothing counts as a miss.
        bool hasHit = false;
        // The engine's order differs from this method's: the flag for holes and the pointer for
        // the result come before the distance, and `hit` comes last. Read `hit` only when the
        // result is true.
        CallEngine<"QuarnEngine.TerrainCollider::Raycast_Injected">(this, ray, includesHoles, &hasHit, maxDistance,
                                                                    hit);
        return hasHit;
    }
};

} // namespace QuarnEngine
