#pragma once

#include "Modules/FontEngine/OpenType/TableView.h"
#include "Runtime/Core/DynamicArray.h"

// Both of these find single glyphs in the table itself, which is sorted. They unfold it only when somebody asks for all
// glyphs.

/// The glyphs that a subtable is about. Its other lists follow their order, and may be shorter or longer.
class Coverage
{
public:
    explicit Coverage(const TableView& table) : m_Table(table) {}

    /// Returns the glyph's place, or -1.
    int32_t Find(uint32_t glyph) const;
    const dynamic_array<uint32_t>& GetGlyphs() const;

private:
    const TableView m_Table;
    mutable dynamic_array<uint32_t> m_Glyphs{kMemTempAlloc};
};

/// Sorts glyphs into classes. Fonts count those that aren't listed as class 0; here, they have no class.
class GlyphClasses
{
public:
    explicit GlyphClasses(const TableView& table) : m_Table(table) {}

    /// Returns the glyph's class, or -1.
    int32_t Find(uint32_t glyph) const;
    uint32_t GetCount() const { return uint32_t(GetClasses().size()); }
    const dynamic_array<uint32_t>& GetGlyphs(uint32_t classIndex) const;

private:
    const dynamic_array<dynamic_array<uint32_t>>& GetClasses() const;
    void Add(uint32_t firstGlyph, uint32_t lastGlyph, uint32_t classIndex) const;

    const TableView m_Table;
    mutable dynamic_array<dynamic_array<uint32_t>> m_Classes{kMemTempAlloc};
    mutable uint32_t m_GlyphCount = 0;
};
