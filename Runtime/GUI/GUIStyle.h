/*
 * Holds the look of a GUI control as plain values and hands them, field by field and by name, to
 * whatever transfer object is passed in. GUIStyle::Transfer goes down into the Transfer of each of
 * its eight states, and these go down into that of their background. Textures and fonts go through
 * TransferReference as instance IDs, so a style never holds the objects themselves. The order of
 * the calls and the places of Align make up the layout, so a change there must fit the data that
 * is read.
 */
#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/RectOffset.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Serialize/PPtrTransfer.h"

/// How a control of the immediate-mode GUI looks in one of its states.
struct GUIStyleState
{
    /// Only refers to the texture, which is loaded when a script asks for it.
    struct Background
    {
        static const char* GetTypeString() { return "PPtr<Texture2D>"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            // Only the ID is handed over; the type string above tells the transfer what kind of
            // object it refers to.
            TransferReference(instanceID, transfer);
        }
        int32_t instanceID = 0;
    };

    static const char* GetTypeString() { return "GUIStyleState"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Background, "m_Background");
        transfer.Transfer(m_TextColor, "m_TextColor");
    }

    Background m_Background;
    // Opaque black, which stays in force when a transfer leaves the field alone.
    ColorRGBAf m_TextColor = ColorRGBAf(0.0F, 0.0F, 0.0F, 1.0F);
};

/// Where a control shows its image.
enum GUIImagePosition : int32_t
{
    kImageLeft = 0,
    kImageAbove = 1,
    kImageOnly = 2,
    kTextOnly = 3,
};

/// The look of a control of the immediate-mode GUI: what a GUIStyle of scripts stands for.
struct GUIStyle
{
    struct FontReference
    {
        static const char* GetTypeString() { return "PPtr<Font>"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            TransferReference(instanceID, transfer);
        }
        int32_t instanceID = 0;
    };

    static const char* GetTypeString() { return "GUIStyle"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    core::string m_Name;
    GUIStyleState m_Normal, m_Hover, m_Active, m_Focused;
    GUIStyleState m_OnNormal, m_OnHover, m_OnActive, m_OnFocused;
    RectOffset m_Border, m_Margin, m_Padding, m_Overflow;
    FontReference m_Font;
    int32_t m_FontSize = 0;
    int32_t m_FontStyle = 0;
    int32_t m_Alignment = 0;
    bool m_WordWrap = false;
    bool m_RichText = true;
    int32_t m_TextClipping = 0;
    // An int32_t like the underlying type of GUIImagePosition; the default 0 equals kImageLeft.
    int32_t m_ImagePosition = 0;
    Vector2f m_ContentOffset = Vector2f(0.0F, 0.0F);
    Vector2f m_ClipOffset = Vector2f(0.0F, 0.0F); ///< the same for where the content is clipped; not stored
    float m_FixedWidth = 0.0F;
    float m_FixedHeight = 0.0F;
    bool m_StretchWidth = true;
    bool m_StretchHeight = false;
};

template <class TransferFunction>
void GUIStyle::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Name, "m_Name");
    // The name may have any length in bytes, so the states behind it need a fresh aligned start.
    transfer.Align();
    transfer.Transfer(m_Normal, "m_Normal");
    transfer.Transfer(m_Hover, "m_Hover");
    transfer.Transfer(m_Active, "m_Active");
    transfer.Transfer(m_Focused, "m_Focused");
    transfer.Transfer(m_OnNormal, "m_OnNormal");
    transfer.Transfer(m_OnHover, "m_OnHover");
    transfer.Transfer(m_OnActive, "m_OnActive");
    transfer.Transfer(m_OnFocused, "m_OnFocused");
    transfer.Transfer(m_Border, "m_Border");
    transfer.Transfer(m_Margin, "m_Margin");
    transfer.Transfer(m_Padding, "m_Padding");
    transfer.Transfer(m_Overflow, "m_Overflow");
    transfer.Transfer(m_Font, "m_Font");
    transfer.Transfer(m_FontSize, "m_FontSize");
    transfer.Transfer(m_FontStyle, "m_FontStyle");
    transfer.Transfer(m_Alignment, "m_Alignment");
    transfer.Transfer(m_WordWrap, "m_WordWrap");
    transfer.Transfer(m_RichText, "m_RichText");
    // The two bools before this take one byte each, which would leave the int32_t that follows off
    // its boundary.
    transfer.Align();
    transfer.Transfer(m_TextClipping, "m_TextClipping");
    transfer.Transfer(m_ImagePosition, "m_ImagePosition");
    transfer.Transfer(m_ContentOffset, "m_ContentOffset");
    transfer.Transfer(m_FixedWidth, "m_FixedWidth");
    transfer.Transfer(m_FixedHeight, "m_FixedHeight");
    transfer.Transfer(m_StretchWidth, "m_StretchWidth");
    transfer.Transfer(m_StretchHeight, "m_StretchHeight");
    // Closes the two bools at the end, so that whatever is transferred after a style starts
    // aligned.
    transfer.Align();
}
