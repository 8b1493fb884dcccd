#pragma once

// A class describes its stored fields once, in file order:
//
//     template <class TransferFunction>
//     void TagManager::Transfer(TransferFunction& transfer)
//     {
//         Super::Transfer(transfer);
//         transfer.SetVersion(2);
//         transfer.Transfer(m_Tags, "tags");
//         transfer.Transfer(m_Enabled, "m_Enabled", kMetaBool);
//         transfer.Align();
//     }
//     IMPLEMENT_OBJECT_TRANSFER(TagManager)
//
// Each family runs that one routine for a purpose of its own. Value types have the same routine and a type name.

class StreamedBinaryWrite;
class StreamedBinaryRead;
class PPtrRemapTransfer;
class TypeTreeGenerator;
class SafeBinaryRead;
class JSONWrite;
class JSONRead;

/// Declares, in the body of an Object class, the five entries through which the families reach its transfer routine.
#define DECLARE_OBJECT_TRANSFER()                                                                                      \
public:                                                                                                                \
    template <class TransferFunction>                                                                                  \
    void Transfer(TransferFunction& transfer);                                                                         \
    void VirtualTransferStreamedWrite(StreamedBinaryWrite& transfer) override;                                         \
    void VirtualTransferStreamedRead(StreamedBinaryRead& transfer) override;                                           \
    void VirtualTransferRemapPPtrs(PPtrRemapTransfer& transfer) override;                                              \
    void VirtualTransferTypeTree(TypeTreeGenerator& transfer) override;                                                \
    void VirtualTransferSafeRead(SafeBinaryRead& transfer) override;                                                   \
                                                                                                                       \
private:

// IMPLEMENT_OBJECT_TRANSFER(Class), in "Runtime/Serialize/ObjectTransfer.h", defines these entries in the class's
// source file.
