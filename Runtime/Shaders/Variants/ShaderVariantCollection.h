#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <map>

class Shader;
class VertexFormat;

/// Shader variants that the game is going to draw with, so that they can be made ready before it does:
///
///     collection->AddVariant(shader, kLightModeForwardBase, {"_EMISSION"});
///     while (!collection->WarmUpProgressively(10)) // each frame
///         ...
///
/// Main thread only.
class ShaderVariantCollection : public NamedObject
{
    DECLARE_NATIVE_CLASS(ShaderVariantCollection, NamedObject, 200)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;
    using KeywordNames = dynamic_array<core::string>;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    // A variant is for passes of one ShaderLightMode. Names that the shader doesn't have are left out. False, with a
    // line in the log, without a shader or such a light mode.

    /// Returns false when it is there already.
    bool AddVariant(Shader* shader, int32_t lightMode, const KeywordNames& keywords);
    /// Returns false when it isn't there. The shader stays, even without variants.
    bool RemoveVariant(Shader* shader, int32_t lightMode, const KeywordNames& keywords);
    bool ContainsVariant(Shader* shader, int32_t lightMode, const KeywordNames& keywords) const;
    void Clear();

    uint32_t GetShaderCount() const { return uint32_t(m_Shaders.size()); }
    uint32_t GetVariantCount() const;

    // These make the variants ready. After every change of the collection, it starts over.

    /// Makes all ready that are left. Afterwards they count as warm, even if the device had no use for them.
    void WarmUp();
    /// Makes at most so many ready. Returns true once there are no more.
    bool WarmUpProgressively(int32_t maximumCount);
    /// Warms up the variants of one shader, for meshes of that format.
    void WarmUpShader(Shader* shader, const VertexFormat& format) const;
    bool IsWarmedUp() const { return m_IsWarmedUp; }
    uint32_t GetWarmedUpVariantCount() const { return m_WarmedUpVariantCount; }

protected:
    ~ShaderVariantCollection() override = default;

private:
    struct VariantInfo
    {
        static const char* GetTypeString() { return "VariantInfo"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);
        auto operator<=>(const VariantInfo&) const = default;

        int32_t passType;      ///< a ShaderLightMode
        core::string keywords; ///< sorted, with a space between them
    };
    /// The variants are sorted, and each is in it once.
    struct VariantSet
    {
        static const char* GetTypeString() { return "set"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);

        dynamic_array<VariantInfo> variants;
    };
    struct ShaderInfo
    {
        static const char* GetTypeString() { return "ShaderInfo"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);

        VariantSet set;
    };
    struct ByInstanceID
    {
        bool operator()(const PPtr<Shader>& a, const PPtr<Shader>& b) const
        {
            return a.GetInstanceID() < b.GetInstanceID();
        }
    };

    static bool DescribeVariant(const Shader* shader, int32_t lightMode, const KeywordNames& names, VariantInfo& out);
    void Changed();
    void RestartWarmUp();

    std::map<PPtr<Shader>, ShaderInfo, ByInstanceID> m_Shaders;

    // The next shader to be made ready. A number, since an iterator would become invalid when visiting references
    // changes the map.
    uint32_t m_NextShader = 0;
    uint32_t m_NextVariant = 0;
    uint32_t m_WarmedUpVariantCount = 0;
    bool m_IsWarmedUp = false;
};
