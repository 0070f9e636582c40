// The movie decoder, and whether films are skipped.
#include "gpu/mdec.h"

#include "cdrom/cdrom_ports.h"
#include "cdrom/cdrom_trace.h"
#include "core/cpu/exceptions.h"
#include "debug/commands/command.h"
#include "frontend/load_and_movie_skip.h"
#include "input/pad_protocol.h"

namespace {

void handle_mdec_state(const char*, Reply& reply) {
    MdecState s;
    mdec_debug_get_state(&s);
    reply.add({{"command", hex(s.command)},
               {"expected_halfwords", s.expected_halfwords},
               {"input_count", s.input_count},
               {"output_size", s.output_size},
               {"output_pos", s.output_pos},
               {"output_depth", s.output_depth},
               {"output_signed", s.output_signed},
               {"output_bit15", s.output_bit15},
               {"busy", s.busy},
               {"input_full", s.input_full},
               {"enable_dma_in", s.enable_dma_in},
               {"enable_dma_out", s.enable_dma_out},
               {"last_status", hex(s.last_status)},
               {"decode_macroblocks", s.decode_macroblocks},
               {"decode_blocks", s.decode_blocks},
               {"decode_stop_reason", s.decode_stop_reason},
               {"decode_input_pos", s.decode_input_pos},
               {"decode_input_end", s.decode_input_end},
               {"dma_in_words", s.dma_in_words},
               {"dma_out_words", s.dma_out_words},
               {"dma_read_underflows", s.dma_read_underflows},
               {"trace_total", mdec_debug_get_event_total()}});
}

void handle_fmv_state(const char*, Reply& reply) {
    int skip, no_xa_hold;
    uint32_t total_table, movie_id;
    const char* config;
    debug_get_fmv_config(&skip, &total_table, &movie_id, &no_xa_hold, &config);
    MdecState decoder;
    mdec_debug_get_state(&decoder);
    reply.add({{"config_path", config && *config ? config : "(null)"},
               {"auto_skip_fmv", skip},
               {"fmv_skip_no_xa_hold", no_xa_hold},
               {"fmv_skip_total_table", hex(total_table)},
               {"fmv_skip_movie_id", hex(movie_id)},
               {"mdec_decode_count", mdec_get_decode_count()},
               {"mdec_decode_macroblocks", decoder.decode_macroblocks},
               {"mdec_dma_out_words", decoder.dma_out_words},
               {"xa_stream_active", int(cdrom_xa_stream_active())},
               {"cd_dataready_fires", cdrom_get_dataready_fires()},
               {"cd_irq_delivered", g_cdrom_deliver_count},
               {"pad1", hex(sio_get_pad_buttons_slot(0), 4)}});
}

constexpr Command ROWS[] = {
    {"mdec_state", "fields", handle_mdec_state, SECTION_MDEC},
    always("mdec_trace", "seq_lo seq_hi count",
           R"("total":0,"oldest":0,"seq_lo":0,"seq_hi":0,"entries":[],"emitted":0)"),
    always("mdec_trace_clear", "", ""),
    {"fmv_state", "", handle_fmv_state},
};

}  // namespace

const CommandFamily MOVIE_COMMANDS = ROWS;
