/*
 * Exposes the settings of a text in the scene to scripts as properties that go straight to its
 * getters and setters. Assigning a value that differs from the present one therefore rebuilds the
 * mesh at once, before the assignment returns.
 */
#include "Modules/TextRendering/TextMesh.h"
#include "Modules/TextRendering/TextRenderingCalls.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/ColorRGBAf.h"

#define TEXT_MESH "QuarnEngine.TextMesh"

void BindTextMeshCalls()
{
    BindProperty<&TextMesh::GetText, &TextMesh::SetText>(TEXT_MESH, "text");
    // Reading gives the built-in font when none was set.
    BindProperty<&TextMesh::GetFont, &TextMesh::SetFont>(TEXT_MESH, "font");
    BindProperty<&TextMesh::GetFontSize, &TextMesh::SetFontSize>(TEXT_MESH, "fontSize");
    BindProperty<&TextMesh::GetFontStyle, &TextMesh::SetFontStyle>(TEXT_MESH, "fontStyle");
    BindProperty<&TextMesh::GetOffsetZ, &TextMesh::SetOffsetZ>(TEXT_MESH, "offsetZ");
    BindProperty<&TextMesh::GetAlignment, &TextMesh::SetAlignment>(TEXT_MESH, "alignment");
    BindProperty<&TextMesh::GetAnchor, &TextMesh::SetAnchor>(TEXT_MESH, "anchor");
    BindProperty<&TextMesh::GetCharacterSize, &TextMesh::SetCharacterSize>(TEXT_MESH, "characterSize");
    BindProperty<&TextMesh::GetLineSpacing, &TextMesh::SetLineSpacing>(TEXT_MESH, "lineSpacing");
    BindProperty<&TextMesh::GetTabSize, &TextMesh::SetTabSize>(TEXT_MESH, "tabSize");
    BindProperty<&TextMesh::GetRichText, &TextMesh::SetRichText>(TEXT_MESH, "richText");
    // Scripts use float colours while the text stores a byte per channel, so a colour read back
    // may differ slightly from the one assigned.
    BindProperty<[](TextMesh& self) { return ColorRGBAf(self.GetColor()); }, [](TextMesh& self, const ColorRGBAf& color)
                 { self.SetColor(ColorRGBA32(color)); }>(TEXT_MESH, "color");
}
