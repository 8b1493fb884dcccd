#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

#include <span>

class BillboardRenderer;
class Camera;
class Material;
class ShaderPropertySheet;

/// The shape and the images of a billboard. Draws share them with the asset, which copies them before a change.
class BillboardData : public SharedObject
{
public:
    explicit BillboardData(MemLabelId label);
    BillboardData(const BillboardData& other, MemLabelId label);

    /// Gives the shaders of billboards what they need.
    void SetShaderProperties(ShaderPropertySheet& properties) const;

    float width = 0;
    float height = 0;
    float bottom = 0;                       ///< above the pivot
    dynamic_array<Vector4f> imageTexCoords; ///< where in the texture the image for each angle lies: x, y, width, height
    dynamic_array<Vector2f> vertices;       ///< the outline, from 0 to 1
    dynamic_array<uint16_t> indices;        ///< its triangles

protected:
    ~BillboardData() override = default;
};

/// A flat picture of an object that turns to the camera, with images from several angles: the last level of detail of
/// trees. Main thread only.
class BillboardAsset : public NamedObject
{
    DECLARE_NATIVE_CLASS(BillboardAsset, NamedObject, 226)
    DECLARE_OBJECT_TRANSFER()

public:
    BillboardAsset(MemLabelId label, ObjectCreationMode mode);

    void Reset() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;

    /// The data that draws use. They take a reference.
    const BillboardData& GetData() const { return *m_Data; }
    /// Its bounds in the space of a renderer, however it turns.
    AABB GetBounds() const;

    void SetWidth(float width) { SetSize(&BillboardData::width, width); }
    void SetHeight(float height) { SetSize(&BillboardData::height, height); }
    void SetBottom(float bottom) { SetSize(&BillboardData::bottom, bottom); }
    void SetImageTexCoords(std::span<const Vector4f> rectangles) { Set(&BillboardData::imageTexCoords, rectangles); }
    void SetVertices(std::span<const Vector2f> vertices) { Set(&BillboardData::vertices, vertices); }
    void SetIndices(std::span<const uint16_t> indices) { Set(&BillboardData::indices, indices); }

    PPtr<Material> GetMaterial() const { return m_Material; }
    void SetMaterial(PPtr<Material> material);

    /// Sets all that it takes to draw the billboard without a renderer, as the camera sees it.
    void MakeMaterialProperties(ShaderPropertySheet& properties, Camera& camera) const;

    /// The renderer hears of changes until it leaves the list.
    void AddUser(ListNode<BillboardRenderer>& renderer) { m_Users.PushFront(renderer); }

protected:
    ~BillboardAsset() override;

private:
    BillboardData& ChangeData();
    void SetSize(float BillboardData::*size, float value);
    template <class T>
    void Set(dynamic_array<T> BillboardData::*list, std::span<const T> values);
    void TellUsers();

    BillboardData* m_Data;
    PPtr<Material> m_Material;
    IntrusiveList<BillboardRenderer> m_Users;
};
