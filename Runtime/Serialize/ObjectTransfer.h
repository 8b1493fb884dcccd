#pragma once

#include "Runtime/Serialize/TransferFamiliesAll.h"

/// Stands once in the source file of a class with stored fields, behind its transfer routine. See
/// TransferFamilies.h.
#define IMPLEMENT_OBJECT_TRANSFER(Class)                                                                               \
    template void Class::Transfer(StreamedBinaryWrite&);                                                               \
    template void Class::Transfer(StreamedBinaryRead&);                                                                \
    template void Class::Transfer(PPtrRemapTransfer&);                                                                 \
    template void Class::Transfer(TypeTreeGenerator&);                                                                 \
    template void Class::Transfer(SafeBinaryRead&);                                                                    \
    void Class::VirtualTransferStreamedWrite(StreamedBinaryWrite& transfer)                                            \
    {                                                                                                                  \
        Transfer(transfer);                                                                                            \
    }                                                                                                                  \
    void Class::VirtualTransferStreamedRead(StreamedBinaryRead& transfer)                                              \
    {                                                                                                                  \
        Transfer(transfer);                                                                                            \
    }                                                                                                                  \
    void Class::VirtualTransferRemapPPtrs(PPtrRemapTransfer& transfer)                                                 \
    {                                                                                                                  \
        Transfer(transfer);                                                                                            \
    }                                                                                                                  \
    void Class::VirtualTransferTypeTree(TypeTreeGenerator& transfer)                                                   \
    {                                                                                                                  \
        transfer.BeginTransfer("Base", kClassName, this, kMetaNone);                                                   \
        Transfer(transfer);                                                                                            \
        transfer.EndTransfer();                                                                                        \
    }                                                                                                                  \
    void Class::VirtualTransferSafeRead(SafeBinaryRead& transfer)                                                      \
    {                                                                                                                  \
        transfer.BeginTransfer("Base", kClassName);                                                                    \
        Transfer(transfer);                                                                                            \
        transfer.EndTransfer();                                                                                        \
    }
