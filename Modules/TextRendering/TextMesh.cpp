/*
 * Turns a text and its settings into a mesh for the MeshRenderer on the same game object.
 * UpdateMesh is the centre: it asks the text cache for a layout, works out where the anchor lies,
 * and has FillMesh write scaled vertices and one sub mesh per material. Setters, loading, rebuilt
 * fonts and lost textures all lead there. Since asking for a layout may run scripts that change
 * this very text, a change counter tells an outer update that an inner one has overtaken it.
 */
#include "Modules/TextRendering/TextMesh.h"

#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"

#include <cmath>

REGISTER_NATIVE_CLASS(TextMesh, "TextRendering", {.initialize = &TextMesh::InitializeClass}, "TextRenderingPrivate")

void TextMesh::InitializeClass()
{
    // A MeshRenderer may join the game object after the text has, so the set-up runs again when a
    // component is added.
    GetMessageHandler().Register<TextMesh, &TextMesh::SetupMeshRenderer>(kOnDidAddComponent);
}

TextMesh::TextMesh(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

void TextMesh::MainThreadCleanup()
{
    DeleteObjectInternal(Object::FindLoaded(m_Mesh.GetInstanceID())); // scripts may have been faster
    Super::MainThreadCleanup();
}

template <class TransferFunction>
void TextMesh::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_Text, "m_Text");
    // The text can end at any byte, and the flag m_RichText further down is a single one, so both
    // are followed by an alignment before the next field. The order of these calls is the order of
    // the stored data.
    transfer.Align();
    transfer.Transfer(m_OffsetZ, "m_OffsetZ");
    transfer.Transfer(m_CharacterSize, "m_CharacterSize");
    transfer.Transfer(m_LineSpacing, "m_LineSpacing");
    transfer.Transfer(m_Anchor, "m_Anchor");
    transfer.Transfer(m_Alignment, "m_Alignment");
    transfer.Transfer(m_TabSize, "m_TabSize");
    transfer.Transfer(m_FontSize, "m_FontSize");
    transfer.Transfer(m_FontStyle, "m_FontStyle", kMetaNotAnimatable);
    transfer.Transfer(m_RichText, "m_RichText");
    transfer.Align();
    transfer.Transfer(m_Font, "m_Font");
    transfer.Transfer(m_Color, "m_Color");
}
IMPLEMENT_OBJECT_TRANSFER(TextMesh)

void TextMesh::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // A text without an active game object stops after the base class and builds no mesh here.
    Super::AwakeFromLoad(mode);
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    SetupMeshRenderer();
    UpdateMesh();
}

// The text, the font, the font style and the rich text flag keep their values, and the mesh is not
// rebuilt here.
void TextMesh::Reset()
{
    Super::Reset();
    m_OffsetZ = 0.0F;
    m_Alignment = 0;
    m_Anchor = 0;
    m_CharacterSize = 1.0F;
    m_LineSpacing = 1.0F;
    m_TabSize = 4.0F;
    m_FontSize = 0;
    m_Color = ColorRGBA32(255, 255, 255, 255);
}

Font* TextMesh::GetFont() const
{
    Font* font = m_Font;
    return font ? font : GetBuiltinFont();
}

// --- The mesh ---

Mesh& TextMesh::GetOrCreateMesh()
{
    // The pointer resolves to null when there was no mesh yet or when scripts have destroyed it.
    // Either way a new one takes its place, so callers always get a mesh.
    Mesh* mesh = m_Mesh;
    if (!mesh)
        m_Mesh = mesh = CreateEngineObject<Mesh>(kHiddenAndNeverSaved);
    return *mesh;
}

void TextMesh::SetupMeshRenderer()
{
    if (!GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    auto* renderer = GetGameObject().GetComponent<MeshRenderer>();
    if (!renderer)
        return;
    renderer->SetSharedMesh(&GetOrCreateMesh());
    const Font* font = GetFont();
    // The font's material goes only into a first slot that exists and is empty, so a material
    // chosen by the user stays.
    if (font && renderer->GetMaterialCount() > 0 && !renderer->FindMaterial(0))
        renderer->SetMaterial(font->GetDefaultMaterial().GetInstanceID(), 0);
}

void TextMesh::UpdateMesh()
{
    constexpr size_t kMostBytes = 16383;
    constexpr uint32_t kKeepFrames = 5;
    // Taken before the layout is requested, because that request may run scripts. Say the count is
    // 7 and a script calls SetText: Set raises it to 8 and runs a whole UpdateMesh inside this
    // one. Back here 8 differs from 7, and going on would overwrite the new mesh with the old
    // text.
    const uint32_t changeCount = m_ChangeCount;
    Font* const font = GetFont();
    core::string_ref text = m_Text;
    if (text.size() > kMostBytes)
    {
        LogErrorObject(GetInstanceID(), "String too long for TextMesh (length %zu). Cutting off characters.",
                       text.size());
        text = text.substr(0, kMostBytes);
    }
    // The request refers to this UTF-16 copy, which therefore has to live until the call returns.
    const UTF16String units(text);
    const CachedText& cached = *GetCachedText({.text = units.GetText(),
                                               .length = units.GetLength(),
                                               .font = font,
                                               .anchor = m_Anchor,
                                               .alignment = m_Alignment,
                                               .richText = m_RichText,
                                               .color = m_Color,
                                               .fontSize = m_FontSize,
                                               .fontStyle = m_FontStyle,
                                               .keepFrames = kKeepFrames,
                                               .tabSize = m_TabSize,
                                               .lineSpacing = m_LineSpacing});
    if (m_ChangeCount != changeCount)
        return; // a script that heard of a font's new texture has changed the text, which is up to date

    // Remembered so that RestoreLostLetters can tell later whether this texture has been freed.
    m_LetterTexture = font ? font->GetImpl().GetTextureID() : kNoTextureID;

    // The anchor comes to lie at the game object, whatever the lines are aligned to.
    const Rectf& bounds = cached.GetBounds();
    // Anchors run row by row, so the remainder by 3 is the column and the quotient the row. With
    // bounds of 40 by 20, anchor 4 gives (-20, 10); centred lines add 20 to x, which makes it 0.
    // An anchor outside 0 to 8 acts like 0, the upper left.
    Vector2f offset = Vector2f::kZero;
    if (m_Anchor > 0 && m_Anchor <= 8)
        offset = Vector2f(-bounds.width * float(m_Anchor % 3) / 2.0F, bounds.height * float(m_Anchor / 3) / 2.0F);
    if (m_Alignment == kTextAlignCenter)
        offset.x += bounds.width / 2.0F;
    else if (m_Alignment == kTextAlignRight)
        offset.x += bounds.width;

    const float scale = m_CharacterSize * (font ? font->GetImpl().GetPixelScale() : 1.0F);
    Mesh& mesh = GetOrCreateMesh();
    FillMesh(mesh, cached, scale, offset);
    // This matrix must do the same as the vertex formula in FillMesh, or the bounds would not
    // enclose the letters. With scale 0.1 and offset.y 10, a point at y 5 lands at 0.1 * (10 - 5)
    // = 0.5 there, and at 1 - 0.5 = 0.5 here. The negative y scale turns the layout's downward y
    // upwards.
    Matrix4x4f toObject;
    toObject.SetTranslate(Vector3f(scale * offset.x, scale * offset.y, m_OffsetZ));
    toObject.Scale(Vector3f(scale, -scale, scale));
    const Vector3f extent(bounds.width / 2.0F, bounds.height / 2.0F, 0.0F);
    mesh.SetBounds(TransformAABB(AABB(Vector3f(bounds.x, bounds.y, 0.0F) + extent, extent), toObject));
    // Assigned on every update, since GetOrCreateMesh may just have replaced a destroyed mesh.
    if (GetGameObjectPtr())
        if (auto* renderer = GetGameObject().GetComponent<MeshRenderer>())
            renderer->SetSharedMesh(&mesh);
}

void TextMesh::OnFontRebuilt(const Font* font)
{
    const int32_t own = m_Font.GetInstanceID();
    // When one font is named, texts without a mesh and texts with another font have nothing to
    // redo. A text without a font of its own is compared with the built-in one, which GetFont
    // gives it.
    if (font && (!m_Mesh.GetInstanceID() || (own ? own != font->GetInstanceID() : font != GetBuiltinFont())))
        return;
    if (own && !m_Font)
        return; // the font was destroyed: another font's letters would not fit its material
    UpdateMesh();
}

void TextMesh::RestoreLostLetters()
{
    if (IsFreedTextureID(m_LetterTexture))
        UpdateMesh();
}

void TextMesh::FillMesh(Mesh& mesh, const CachedText& text, float scale, const Vector2f& offset) const
{
    // 65536 vertices make 16384 quads, and the highest index, 65535, still fits into 16 bits. A
    // longer text is not cut but leaves the mesh empty.
    constexpr size_t kMostVertices = 0x10000; // with 16-bit indices
    constexpr uint32_t kChannels = 1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0;
    size_t vertexCount = text.GetVertices().size();
    if (vertexCount > kMostVertices)
    {
        LogErrorObject(GetInstanceID(), "Text mesh generation is limited to 64K vertices!");
        vertexCount = 0;
    }

    if (mesh.GetVertexCount() != 0)
        mesh.MarkDynamic(); // a text that has changed once, like a score, will change again
    mesh.UnshareMeshData();
    mesh.ResizeVertices(uint32_t(vertexCount), kChannels);
    // The layout belongs to the cache and is read-only here, so position and scale are applied to
    // a copy.
    dynamic_array<TextMeshVertex> vertices(kMemTempAlloc);
    vertices.assign(text.GetVertices().begin(), text.GetVertices().begin() + vertexCount);
    for (TextMeshVertex& vertex : vertices)
        vertex.position = Vector3f(scale * (vertex.position.x + offset.x), scale * (offset.y - vertex.position.y),
                                   scale * vertex.position.z + m_OffsetZ);
    // The bounds of the whole mesh can be left alone during these edits, because UpdateMesh sets
    // them right after this method.
    constexpr uint32_t kQuietly = kMeshEditSilent | kMeshEditKeepBounds;
    mesh.SetVertexData(vertices.data(), sizeof(TextMeshVertex), vertexCount, 0, 0, kQuietly);

    // The quads of each material lie one after another in the vertices. Counts of 3 and 2 give a
    // first sub mesh with 18 indices from vertex 0 and a second with 12 indices from vertex 12.
    const dynamic_array<uint32_t>& quadCounts = text.GetQuadCounts();
    mesh.SetSubMeshCount(uint32_t(quadCounts.size()), false);
    dynamic_array<uint16_t> indices(kMemTempAlloc);
    uint32_t firstVertex = 0;
    for (uint32_t i = 0; i < quadCounts.size(); ++i)
    {
        // When the text was too long, the sub meshes remain but get no indices, so none refers to
        // a vertex that is not there.
        const uint32_t quadCount = vertexCount != 0 ? quadCounts[i] : 0;
        indices.resize_uninitialized(size_t(6) * quadCount);
        WriteQuadIndices(firstVertex, quadCount, indices.data());
        mesh.SetIndexData(i, indices.size(), indices.data(), kPrimitiveTriangles, kSetIndices16Bit);
        mesh.RecalculateSubMeshVertexRange(i);
        mesh.RecalculateSubMeshBounds(i, kQuietly);
        firstVertex += quadCount * 4;
    }
    mesh.SetChannelsDirty(kChannels, Mesh::kIndicesChanged);
}
