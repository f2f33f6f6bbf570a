/*
 * Gives stages without such inputs or patch registers their answer: each body only calls Refuse on
 * the operation or builder that it gets and leaves the wanted register alone. The forms for the
 * two paths are separate overloads and none falls back on another, so a stage must override those
 * that its path calls.
 */
#include "translate/stage_services.h"

#include "translate/scalar/operation.h"
#include "translate/vec4/operation.h"

namespace OXA {

void IStageServices::FetchInput(Vec4Operation& op, const SStageInput&, uint32_t) { op.Refuse(); }
void IStageServices::FetchInput(ScalarOperation& op, uint32_t, uint32_t) { op.Refuse(); }
void IStageServices::ReadObjectId(ScalarOperation& op, ILRegister, uint32_t) { op.Refuse(); }
void IStageServices::ReadPatchConstant(ScalarOperation& op, uint32_t, const std::optional<uint32_t>&,
                                       uint32_t)
{
    op.Refuse();
}
void IStageServices::ReadPatchRegister(CIRBuilder& ir, const SPatchRegister&, uint32_t) { ir.Refuse(); }
void IStageServices::ReadPatchRegister(ScalarOperation& op, const SPatchRegister&, uint32_t) { op.Refuse(); }
void IStageServices::WritePatchRegister(ScalarOperation& op, const SPatchRegister&, uint32_t, uint8_t)
{
    op.Refuse();
}
void IStageServices::WritePatchRegister(CIRBuilder& ir, const SPatchRegister&, uint32_t, uint8_t)
{
    ir.Refuse();
}

} // namespace OXA
